import type { WorkspaceServices } from "../services/workspace-services.ts";
import { checkForUpdate } from "../updates/check-for-update.ts";
import { installUpdate, type UpdateInstallResult } from "../updates/install-update.ts";
import type { UpdateInfo } from "../updates/release-feed.ts";
import { UpdateProgress, type UpdateProgressState } from "../updates/update-progress.ts";
import { desktopOnly } from "./agents/desktop-only.ts";

export type UpdateApi = ReturnType<typeof createUpdateApi>;

/** New versions of the app. */
export const createUpdateApi = ({ platform }: Pick<WorkspaceServices, "platform">) => {
  const progress = new UpdateProgress(async () => platform.updates?.progress());
  return {
    ...desktopOnly.update,
    check: (): Promise<UpdateInfo> => checkForUpdate(platform),
    /** Downloads the newest version and hands it to the phone, or opens the page that has it. */
    install: (): Promise<UpdateInstallResult> =>
      progress.install(async () => installUpdate(await checkForUpdate(platform), platform)),
    /** Null while there is nothing to tell. */
    progress: (): Promise<UpdateProgressState | null> => progress.progress(),
  };
};
