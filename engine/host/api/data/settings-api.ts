import type { Settings } from "#engine/store/records/settings.ts";
import { pushedSettings } from "../../notifications/push-registrations.ts";
import type { WorkspaceServices } from "../../services/workspace-services.ts";

export type SettingsApi = ReturnType<typeof createSettingsApi>;

export const createSettingsApi = ({
  repo,
  sync,
  notifications,
  push,
}: Pick<WorkspaceServices, "repo" | "sync" | "notifications" | "push">) => ({
  get: (): Promise<Settings> => repo.getSettings(),

  /** Changes some settings and returns them all. Read receipts and the inbox are merged with what is stored. */
  set: async (patch: Partial<Settings>): Promise<Settings> => {
    const settings = await repo.setSettings(patch);
    // At once, so that the account's other devices do not announce what was read here.
    if (patch.conversationReadReceipts || patch.conversationInbox) void sync.refreshReadReceipts();
    if (patch.conversationNotificationsEnabled) void notifications.preparePermission();
    if (pushedSettings.some((key) => key in patch)) void push.refresh();
    return settings;
  },
});
