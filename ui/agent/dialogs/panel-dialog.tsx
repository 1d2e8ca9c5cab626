import type { ComponentProps, ReactNode } from "react";
import { translateError } from "#engine/language/translate-error.ts";
import { useLanguage } from "#engine/language/use-language.ts";
import { Dialog } from "#ui/shared/dialog/dialog.tsx";
import { NoticeLine } from "#ui/shared/panel/notice-line.tsx";
import "./panel-dialog.css";

/** For `initialFocus`: "Refresh", which may stand before it, cannot keep the focus. */
export const closeButton = ".panel-head > .icon-button";

interface PanelDialogProps extends Omit<ComponentProps<typeof Dialog>, "titleButtons"> {
  readonly description?: string | undefined;
  /** A field, with "Refresh" beside it. Without one, that stands in the title row. */
  readonly search?: ReactNode;
  /** Further buttons and fields. */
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
  const {
    description,
    search,
    tools,
    busy,
    onRefresh,
    progress,
    error,
    notices,
    children,
    className = "",
    ...dialog
  } = props;
  const { t } = useLanguage();
  const refresh = (
    <button type="button" className="button" disabled={busy} onClick={onRefresh}>
      {t("刷新", "Refresh")}
    </button>
  );
  return (
    <Dialog
      {...dialog}
      className={`command-panel ${className}`.trim()}
      aria-busy={busy}
      titleButtons={!search && refresh}
    >
      {description && <p className="panel-note">{description}</p>}
      {(search || tools) && (
        <div className="panel-tools">
          {search}
          {search && refresh}
          {tools}
        </div>
      )}
      {progress}
      {error !== null && <NoticeLine tone="red">{translateError(error)}</NoticeLine>}
      {notices}
      {children}
    </Dialog>
  );
};
