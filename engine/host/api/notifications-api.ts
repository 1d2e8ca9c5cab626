import type { Language } from "#engine/shared/language-choice.ts";
import type { WorkspaceServices } from "../services/workspace-services.ts";

export type NotificationsApi = ReturnType<typeof createNotificationsApi>;

/** The notices of this workspace, and the toasts and sounds of the other accounts. */
export const createNotificationsApi = ({
  notifications,
  otherAccounts,
}: Pick<WorkspaceServices, "notifications" | "otherAccounts">) => ({
  ...notifications.api,
  ...otherAccounts.api,
  /** The language of system notifications. */
  setLanguage: async (language: Language): Promise<void> => notifications.api.setLanguage(language),
});
