/*
 * Shows what has just happened in one live region, from two slices of the app store: the deletions
 * still pending and the current banner. A deletion or a banner stays on screen as long as the
 * store holds it. The buttons do not hide anything themselves. They call undoPendingNodeDelete or
 * setBanner(null), and the next render follows from the store.
 */
import { translateError } from "#engine/language/translate-error.ts";
import { useLanguage } from "#engine/language/use-language.ts";
import { useKeptDisabled } from "#ui/shared/controls/use-kept-disabled.ts";
import { ActionIcon } from "#ui/shared/icons/action-icon.tsx";
import { passFocusOn } from "#ui/shared/layout/move-focus.ts";
import type { PendingNodeDelete } from "#ui/store/app-state.ts";
import { setBanner, useAppStore } from "#ui/store/app-store.ts";
import { undoPendingNodeDelete } from "#ui/store/editing/card-deletion.ts";
import { CodebaseImportBox } from "./codebase-import-box.tsx";
import "./status-stack.css";

/** What has just happened, over everything else: an import, deletions that can still be called off, and the banner. */
export const StatusStack = () => {
  const { t } = useLanguage();
  const deletions = useAppStore((state) => state.pendingNodeDeletes);
  const banner = useAppStore((state) => state.banner);
  return (
    <div className="status-stack" role="status" aria-live="polite" aria-atomic="true">
      <CodebaseImportBox />
      {deletions.map((deletion) => (
        <DeletionRow key={deletion.token} {...deletion} />
      ))}
      {banner && (
        <div ref={passFocusOn} role="alert">
          <p className="status-banner">{translateError(banner)}</p>
          <button
            type="button"
            className="icon-button"
            aria-label={t("关闭提示", "Dismiss message")}
            onClick={() => setBanner(null)}
          >
            <ActionIcon kind="close" />
          </button>
        </div>
      )}
    </div>
  );
};

const DeletionRow = ({ token, deletedCount, busy }: PendingNodeDelete) => {
  const { t } = useLanguage();
  // A busy of null means that the deletion still waits and can be undone. Any other value turns
  // the button off.
  const disabled = useKeptDisabled(busy !== null);
  // Keyed by busy, with "waiting" standing in for null. A deletedCount of 1 gives "1 card pending
  // deletion", 3 gives "3 cards pending deletion".
  const texts = {
    finalizing: t("正在永久删除…", "Permanently deleting…"),
    undoing: t("正在撤销删除…", "Undoing deletion…"),
    waiting: t(
      `${deletedCount} 个方框待删除，30 秒内可撤销`,
      `${deletedCount} ${deletedCount === 1 ? "card" : "cards"} pending deletion · Undo within 30 seconds`,
    ),
  };
  // The props from useKeptDisabled are spread after onClick, so they win where both set the same
  // one. Keep them last.
  return (
    <div ref={passFocusOn}>
      <p>{texts[busy ?? "waiting"]}</p>
      <button type="button" className="button" onClick={() => undoPendingNodeDelete(token)} {...disabled}>
        {t("撤销", "Undo")}
      </button>
    </div>
  );
};
