/*
 * Shows the canvas's title and number of cards, with buttons to arrange, search, undo and open the
 * activity inbox. Title and count come through narrow selectors, so panning or moving cards does
 * not render the panel again. Arranging reads the nodes from the store at the moment of the click,
 * so it works on the current ones without subscribing to them.
 */
import { memo } from "react";
import { useStore } from "zustand";
import { useLanguage } from "#engine/language/use-language.ts";
import { ActionIcon } from "#ui/shared/icons/action-icon.tsx";
import { useAppStore } from "#ui/store/app-store.ts";
import { searchDialogStore } from "#ui/store/search-dialog-store.ts";
import type { Board } from "../board.ts";
import { arrangeCards } from "../cards/arrange-cards.ts";
import { UndoButton } from "../undo-button.tsx";
import { CanvasActivityButton } from "./canvas-activity-button.tsx";
import "./controls.css";

export const StatusPanel = memo(({ board }: { readonly board: Board }) => {
  const { t } = useLanguage();
  // The selector yields a string, so changes to other canvases do not cause a render. The title is
  // empty while no canvas has this id.
  const title = useAppStore(({ canvases }) => canvases.find(({ id }) => id === board.canvasId)?.title ?? "");
  // A number compares equal while cards merely move, though the map of nodes may be a new one.
  const count = useStore(board.store, ({ nodes }) => nodes.size);

  return (
    <div className="canvas-status-panel">
      <div className="canvas-heading">
        <span className="canvas-title one-line">{title}</span>
        <span className="canvas-count figures">
          {t(`${count} 个方框`, `${count} ${count === 1 ? "card" : "cards"}`)}
        </span>
      </div>
      <button
        type="button"
        className="button"
        title={t("自动排列并同步布局", "Arrange and sync layout")}
        onClick={() => void arrangeCards(board.store.getState().nodes)}
      >
        <ActionIcon kind="arrange" />
        <span>{t("自动整理", "Auto arrange")}</span>
      </button>
      <SearchButton canvasId={board.canvasId} />
      <UndoButton />
      <CanvasActivityButton canvasId={board.canvasId} />
    </div>
  );
});

const SearchButton = ({ canvasId }: Pick<Board, "canvasId">) => {
  const { t } = useLanguage();
  // One text serves as tooltip and accessible name, and the latter replaces the shorter visible
  // word for screen readers.
  const label = t("搜索当前画布", "Search this canvas");
  return (
    <button
      type="button"
      className="button"
      aria-label={label}
      title={label}
      aria-haspopup="dialog"
      data-onboarding-search="canvas"
      onClick={() => searchDialogStore.show(canvasId)}
    >
      <ActionIcon kind="search" />
      <span>{t("搜索", "Search")}</span>
    </button>
  );
};
