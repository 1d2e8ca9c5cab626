/*
 * Lists notices from other signed-in accounts and plays their sounds for as long as it is mounted.
 * A notice event from the host starts a round of polling, every result replaces what is shown, and
 * an empty result ends the round until the next event. Opening and closing use the same host call,
 * and success takes the notice off the list without waiting for another look.
 */
import { useEffect, useState } from "react";
import type { AccountNoticeItem, NoticeSound } from "#engine/host/notifications/other-account-notices.ts";
import { useLanguage } from "#engine/language/use-language.ts";
import { noticeText } from "#engine/notices/conversation-notice.ts";
import { playNotificationSound } from "#engine/notices/notification-sound.ts";
import type { Unsubscribe } from "#engine/shared/unsubscribe.ts";
import { closeModalDialogs } from "#ui/shared/dismiss/dismiss-stack.ts";
import { startPolling } from "#ui/shared/requests/start-polling.ts";
import { shareStructure } from "#ui/store/structural-sharing.ts";
import { NoticeToast } from "./notice-toast.tsx";

/** What happens in the accounts that are signed in beside the one on screen. */
export const OtherAccountNoticeList = () => {
  const { t, language } = useLanguage();
  const [items, setItems] = useState<readonly AccountNoticeItem[]>([]);
  const [busyKey, setBusyKey] = useState<string | null>(null);
  const [failed, setFailed] = useState(false);
  useEffect(() => followOtherAccounts((listed) => setItems((before) => shareStructure(before, listed))), []);
  // Here and not for the whole page: where nothing is shown of a notice, nobody could tell what has sounded.
  useEffect(() => api.notifications.onSound(playSound), []);

  const act = async (item: AccountNoticeItem, open: boolean): Promise<void> => {
    // One action at a time for the whole list: while one notice is busy, a press on another does
    // nothing.
    if (busyKey !== null) return;
    setBusyKey(keyOf(item));
    setFailed(false);
    try {
      if (open) closeModalDialogs();
      await api.notifications.actOnAccount(item.accountId, item.id, open);
      // Reached only when the host call succeeds. After a failure the notice stays, so the user
      // can press it again.
      setItems((listed) => listed.filter((other) => keyOf(other) !== keyOf(item)));
    } catch {
      setFailed(true);
    } finally {
      setBusyKey(null);
    }
  };

  // This also hides the failure message, which is shown only together with notices.
  if (items.length === 0) return null;
  return (
    <>
      {failed && (
        <p className="notice notice-failure" role="alert">
          {t("打开提醒失败，请重试。", "Could not open notification. Please retry.")}
        </p>
      )}
      {items.map((item) => (
        <NoticeToast
          key={keyOf(item)}
          color={item.color}
          disabled={busyKey !== null}
          onOpen={() => void act(item, true)}
          onClose={() => void act(item, false)}
          closeLabel={t("关闭提醒", "Dismiss notification")}
        >
          <span className="notice-account one-line" title={item.accountLabel}>
            {item.accountLabel}
          </span>
          <b>{noticeText(item.kind, language === "en")}</b>
          {item.body && <span className="notice-body">{item.body}</span>}
          <u>
            {busyKey === keyOf(item) ? t("正在打开…", "Opening…") : t("打开此账号的卡片", "Open card in this account")}
          </u>
        </NoticeToast>
      ))}
    </>
  );
};

const playSound = ({ kind, volume }: NoticeSound): void => {
  playNotificationSound(kind, { volume }).catch((error) => console.warn("Notification sound failed", error));
};

/** Looks again and again while there is something to show, which goes by itself. */
const followOtherAccounts = (show: (items: readonly AccountNoticeItem[]) => void): Unsubscribe => {
  // Does nothing at first, so that `look` can call it without asking whether a round is running.
  let stop = (): void => {};
  const look = (): void => {
    // The former round must end first, or two of them would go on calling `show` side by side.
    stop();
    stop = startPolling({
      // A failure empties the screen until the next look.
      read: () => api.notifications.listAccounts().catch(() => null),
      onResult: (items) => {
        show(items ?? []);
        // A failed read gives null, which clears the screen but keeps the polling going; only a
        // real empty list stops it.
        if (items?.length === 0) stop();
      },
      pauseMs: () => 750,
    });
  };
  // Subscribed before the first look, so a notice that comes during that look still starts a new
  // round.
  const unsubscribe = api.notifications.onAccountNotice(look);
  look();
  return () => {
    unsubscribe();
    stop();
  };
};

/**
 * The account is part of the key because two accounts may use the same id: "a:7" and "b:7" stay
 * apart.
 */
const keyOf = ({ accountId, id }: AccountNoticeItem): string => `${accountId}:${id}`;
