import type { Language } from "#engine/shared/language-choice.ts";
import type { WorkspaceServices } from "../services/workspace-services.ts";

export type NotificationsApi = ReturnType<typeof createNotificationsApi>;

/** The notices of this workspace, and the toasts and sounds of the other accounts. */
export const createNotificationsApi = ({
  notifications,
  otherAccounts,
  push,
}: Pick<WorkspaceServices, "notifications" | "otherAccounts" | "push">) => ({
  ...notifications.api,
  ...otherAccounts.api,
  /** The language of system notifications, also of those that the backend sends. */
  setLanguage: async (language: Language): Promise<void> => {
    notifications.api.setLanguage(language);
    push.setLanguage(language);
  },
});
