/*
 * Shows the folded composer as one button that expands it, with a stop button beside it while the
 * selected card is streaming or stopping. The line previews the draft's text; without text it
 * gives the number of attachments, and without those a prompt to type.
 */
import { useLanguage } from "#engine/language/use-language.ts";
import { clipUnits } from "#engine/shared/clip-text.ts";
import { ActionIcon } from "#ui/shared/icons/action-icon.tsx";
import { pendingAttachmentsFor } from "#ui/store/account/attachment-drafts.ts";
import { useAppStore } from "#ui/store/app-store.ts";
import { isSelectedStopping, isSelectedStreaming } from "../draft/canvas-facts.ts";
import { useDraft } from "../draft/drafts.ts";
import { stopCurrentTurn } from "../draft/submit-draft.ts";
import "./collapsed-bar.css";

/** More than fits on the widest line; a draft may be a book. */
const previewLength = 400;

/** The composer folded to one line, which shows what waits in it. */
export const CollapsedBar = ({ onExpand }: { readonly onExpand: () => void }) => {
  const { t } = useLanguage();
  // Trimmed before it is clipped, so leading blank lines do not use up the preview. A draft of
  // spaces alone becomes empty and gives way to `withoutText`. Typing past the clipped part leaves
  // the result the same.
  const draft = useDraft((text) => clipUnits(text.trim(), previewLength));
  const files = useAppStore((state) => pendingAttachmentsFor(state).length);
  const isStreaming = useAppStore(isSelectedStreaming);
  // Keeps the stop button in place but disabled until the stop is through.
  const isStopping = useAppStore(isSelectedStopping);
  const withoutText =
    files > 0
      ? t(`${files} 个附件`, `${files} ${files === 1 ? "attachment" : "attachments"}`)
      : t("输入消息…", "Type a message…");
  const stopLabel = isStopping ? t("正在停止…", "Stopping…") : t("停止生成", "Stop generating");
  return (
    <div className="composer-collapsed-bar">
      <button type="button" className="composer-expand" data-composer-toggle aria-expanded={false} onClick={onExpand}>
        <ActionIcon kind="chevron-up" />
        <b>{t("展开输入框", "Expand composer")}</b> <span className="one-line">{draft || withoutText}</span>
      </button>
      {(isStreaming || isStopping) && (
        <button
          type="button"
          className="composer-send is-stopping"
          aria-label={stopLabel}
          title={stopLabel}
          disabled={isStopping}
          onClick={stopCurrentTurn}
        >
          <ActionIcon kind="stop" />
        </button>
      )}
    </div>
  );
};
