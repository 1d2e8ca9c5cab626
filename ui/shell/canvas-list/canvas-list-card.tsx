/*
 * Renders one entry of the canvas list, with separate buttons for opening, renaming, deleting and
 * activity. What it shows comes in as plain strings, numbers and booleans, which the shallow
 * comparison of `memo` can tell apart by value. Besides the language, only the running deletion is
 * read from outside the props. The actions report their own failures, so no handler here waits for
 * them.
 */
import { memo, useId } from "react";
import { useLanguage } from "#engine/language/use-language.ts";
import { InboxButton } from "#ui/shared/controls/inbox-button.tsx";
import { ActionIcon } from "#ui/shared/icons/action-icon.tsx";
import { activityInboxStore } from "#ui/store/activity/activity-inbox-store.ts";
import { deleteCanvasFromList, openCanvasFromList, renameCanvasFromList, useIsDeleting } from "./canvas-actions.ts";

interface CanvasListCardProps {
  readonly id: string;
  readonly title: string;
  /** Its last change, in words. */
  readonly when: string;
  readonly current: boolean;
  /**
   * Independent of `unreadCount`: this one marks the card and adds the hidden "Unread" text, while
   * the count goes to the activity button.
   */
  readonly unread: boolean;
  readonly generating: boolean;
  /** An agent waits there for an answer. */
  readonly asked: boolean;
  readonly unreadCount: number;
  readonly flaggedCount: number;
  /**
   * Becomes `inert` on the whole entry, so neither a press nor the keyboard focus reaches any of
   * its buttons.
   */
  readonly locked: boolean;
  readonly onLeave: () => void;
}

/** One canvas: a press anywhere on it opens it, but for its actions and its activity. */
export const CanvasListCard = memo((props: CanvasListCardProps) => {
  const { id, title, when, current, unread, generating, asked, unreadCount, flaggedCount, locked, onLeave } = props;
  const { t } = useLanguage();
  // The rename and delete buttons have the same labels on every card. Through this id they are
  // described by the title, so a screen reader can tell which canvas they belong to.
  const nameId = useId();
  // Kept in a shared store and not in the card, so it survives when the card is unmounted. The
  // hook yields a boolean, so deleting one canvas does not render the other cards.
  const deleting = useIsDeleting(id);
  // Entries that are false are filtered out below: a current canvas that is generating gets
  // "canvas-list-card is-current is-generating".
  const marks = [current && "is-current", unread && "is-unread", generating && "is-generating"];
  const renameLabel = t("重命名", "Rename");
  const deleteLabel = deleting ? t("正在删除…", "Deleting…") : t("删除画布", "Delete canvas");

  return (
    <li
      className={["canvas-list-card", ...marks.filter(Boolean)].join(" ")}
      aria-current={current ? "page" : undefined}
      inert={locked}
    >
      <button
        type="button"
        className="canvas-open"
        onClick={() => {
          // The list is told first and the opening is not awaited, so `onLeave` does not depend on
          // whether the canvas opens.
          onLeave();
          void openCanvasFromList(id);
        }}
      >
        <span className="canvas-name">
          <span id={nameId} className="one-line" title={title}>
            {title}
          </span>
          {asked && (
            <span className="chip" data-tone="amber">
              {t("有提问", "Question")}
            </span>
          )}
        </span>
        <span className="canvas-when one-line">
          {current && <span className="canvas-current-label">{t("当前", "Current")} </span>}
          {when}
        </span>
        {unread && <span className="visually-hidden">{t("未读", "Unread")}</span>}
        {generating && <span className="visually-hidden">{t("生成中", "Generating")}</span>}
      </button>
      <span className="canvas-list-actions">
        <button
          type="button"
          className="icon-button"
          title={renameLabel}
          aria-label={renameLabel}
          aria-describedby={nameId}
          onClick={() => renameCanvasFromList({ id, title })}
        >
          <ActionIcon kind="edit" />
        </button>
        <button
          type="button"
          className="icon-button"
          title={deleteLabel}
          aria-label={deleteLabel}
          aria-describedby={nameId}
          aria-busy={deleting}
          disabled={deleting}
          onClick={() => deleteCanvasFromList({ id, title })}
        >
          {deleting ? <span role="status">{deleteLabel}</span> : <ActionIcon kind="close" />}
        </button>
      </span>
      <InboxButton
        canvasId={id}
        label={t(`「${title}」的动态，${unreadCount} 条未读`, `Activity for ${title}, ${unreadCount} unread`)}
        unread={unreadCount}
        flagged={flaggedCount}
        data-onboarding-activity={current ? "canvas" : undefined}
        onClick={() => {
          // Showing the activity counts as leaving the list too, though the canvas itself is not
          // opened.
          onLeave();
          activityInboxStore.openCanvasInbox(id);
        }}
      />
      {generating && <span className="ferry-line" />}
    </li>
  );
});
