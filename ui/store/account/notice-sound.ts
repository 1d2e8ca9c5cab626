import { pickText } from "#engine/language/language-store.ts";
import type { ConversationNotice } from "#engine/notices/conversation-notice.ts";
import { playNotificationSound, type SoundOptions } from "#engine/notices/notification-sound.ts";
import { appStore, setBanner } from "../app-store.ts";

/** The sound of a notice of the account on screen, unless it is muted or no news any more by the time it could begin. */
export const soundNotice = async (
  notice: Pick<ConversationNotice, "kind" | "playSound">,
  isNews: () => boolean = () => true,
): Promise<void> => {
  if (notice.playSound === false) return;
  const isWanted = (): boolean => {
    const { settings } = appStore.getState();
    return settings?.conversationNotificationsEnabled !== false && settings?.conversationNotificationSound !== false;
  };
  const volume = appStore.getState().settings?.conversationNotificationVolume;
  await playOrExplain(notice.kind, { volume, isWanted: () => isWanted() && isNews() });
};

/** A failure goes to the banner, with what can be done about it. */
export const playOrExplain = async (kind: ConversationNotice["kind"], options: SoundOptions): Promise<void> => {
  try {
    await playNotificationSound(kind, options);
  } catch (error) {
    console.warn("Notification sound failed", error);
    setBanner(
      pickText(
        "提示音未能播放，可能被系统暂停或限制。请回到应用，在设置中点击试听重试。",
        "Notification sound could not play; audio may be paused or restricted. Return to the app and try Test notification sound in Settings.",
      ),
    );
  }
};
