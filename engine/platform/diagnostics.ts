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
