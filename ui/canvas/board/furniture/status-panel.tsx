/*
 * Shows the canvas's title and card count beside buttons to arrange and to undo. Arranging takes a
 * snapshot of the board's nodes and gives autoLayout both their measured sizes and their present
 * positions. The title comes from the app's store, the rest from the board's.
 */
import { memo } from "react";
import { useStore } from "zustand";
import { useLanguage } from "#engine/language/use-language.ts";
import { ActionIcon } from "#ui/shared/icons/action-icon.tsx";
import { useAppStore } from "#ui/store/app-store.ts";
import { autoLayout } from "#ui/store/editing/card-geometry.ts";
import type { Board } from "../board.ts";
import { UndoButton } from "../undo-button.tsx";
import "./furniture.css";

export const StatusPanel = memo(({ board }: { readonly board: Board }) => {
  const { t } = useLanguage();
  const title = useAppStore(({ canvases }) => canvases.find(({ id }) => id === board.canvasId)?.title ?? "");
  // Selecting the size alone keeps the panel from rendering whenever a card moves.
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
        onClick={() => arrange(board)}
      >
        <ActionIcon kind="arrange" />
        <span>{t("自动整理", "Auto arrange")}</span>
      </button>
      <UndoButton />
    </div>
  );
});

/** Undo must bring back the places that the cards were seen at, and most of these are stored nowhere. */
const arrange = ({ store }: Board): void => {
  const nodes = [...store.getState().nodes.values()];
  // Cards not yet measured are left out of the sizes, but their positions are still passed on
  // below. The tuple type is what lets the pairs form a map.
  const measuredSizes = new Map(nodes.flatMap(({ id, measured }) => (measured ? [[id, measured] as const] : [])));
  void autoLayout(
    measuredSizes,
    nodes.map(({ id, position }) => ({ id, position })),
  );
};
