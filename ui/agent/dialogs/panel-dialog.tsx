import type { ComponentProps, ReactNode } from "react";
import { translateError } from "#engine/language/translate-error.ts";
import { useLanguage } from "#engine/language/use-language.ts";
import { Dialog } from "#ui/shared/dialog/dialog.tsx";
import { NoticeLine } from "#ui/shared/panel/notice-line.tsx";
import "./panel-dialog.css";

interface PanelDialogProps extends Omit<ComponentProps<typeof Dialog>, "titleButtons"> {
  readonly description?: string | undefined;
  /** Search field and buttons; "Refresh" stands among them. */
  readonly tools?: ReactNode;
  readonly busy: boolean;
  readonly onRefresh: () => void;
  /** What is under way. */
  readonly progress?: ReactNode;
  /** As thrown. */
  readonly error: string | null;
  /** What waits for an answer or was just answered. It stays in sight, however far the list below is scrolled. */
  readonly notices?: ReactNode;
}

/** The dialog of a command that a computer answers. Its content is the scrolling `panel-body`. */
export const PanelDialog = (props: PanelDialogProps) => {
  const { description, tools, busy, onRefresh, progress, error, notices, children, ...dialog } = props;
  const { t } = useLanguage();
  const refresh = (
    <button type="button" className="button" disabled={busy} onClick={onRefresh}>
      {t("刷新", "Refresh")}
    </button>
  );
  return (
    <Dialog {...dialog} aria-busy={busy} titleButtons={!tools && refresh}>
      {description && <p className="panel-note">{description}</p>}
      {tools && (
        <div className="panel-tools">
          {tools}
          {refresh}
        </div>
      )}
      {progress}
      {error !== null && <NoticeLine tone="red">{translateError(error)}</NoticeLine>}
      {notices}
      {children}
    </Dialog>
  );
};
