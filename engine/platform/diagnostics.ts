import type { Platform } from "./platform.ts";

/** Writes a trace record to the phone's diagnostics; a plain browser drops it. */
export const writeSyncDiagnostic = (platform: Pick<Platform, "writeDiagnostic">, entry: object): void => {
  platform.writeDiagnostic?.(JSON.stringify(entry));
};

/** The same for traces of chat turns, which a plain browser shows in its console. */
export const logSyncDiagnostic = (platform: Pick<Platform, "writeDiagnostic">, entry: object): void => {
  if (platform.writeDiagnostic) writeSyncDiagnostic(platform, entry);
  else console.info("MOSChat", JSON.stringify(entry));
};

/** Warns that an action of the platform failed and that the app goes on without it. */
export const warnActionFailed = (action: string, error: unknown): void => {
  console.warn(`${action}失败`, error);
};

/** Runs an action of the platform that the app can do without: a failure is only a warning. */
export const attemptAction = async (action: string, run: () => unknown): Promise<void> => {
  try {
    await run();
  } catch (error) {
    warnActionFailed(action, error);
  }
};
