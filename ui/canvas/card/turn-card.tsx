import type { NodeProps } from "@xyflow/react";
import { memo, useContext, useEffect, useState } from "react";
import { clipUnits } from "#engine/shared/clip-text.ts";
import type { Card } from "#ui/store/app-state.ts";
import { useCard } from "#ui/store/app-store.ts";
import { prepareTypesetter } from "../answer/typesetter-loader.ts";
import { isAgentCard, isManualCard } from "./card-kinds.ts";
import { CardZoomContext } from "./card-zoom-context.ts";
import { CardBody, useQuestionText } from "./content/card-body.tsx";
import { ActionsOfCard, CardHeader } from "./content/card-header.tsx";
import { ManualEditor } from "./content/manual-editor.tsx";
import { ResizeHandles } from "./resize-handles.tsx";
import { useChatRenderedSignal, useVisualStreaming } from "./streaming-hooks.ts";
import type { CanvasTurnNode, TurnNodeData } from "./turn-node-data.ts";
import "./turn-card.css";

type TurnCardProps = Pick<NodeProps<CanvasTurnNode>, "id" | "data" | "height">;

/** One turn as a node of the board. Moving it, or measuring it anew, draws nothing in it. */
export const TurnCard = memo(
  ({ id, data, height = 0 }: TurnCardProps) => {
    const card = useCard(id);
    return card ? <CardFrame card={card} marks={data} knownHeight={height} /> : null;
  },
  (before, now) => before.id === now.id && before.data === now.data,
);

interface CardFrameProps {
  readonly card: Card;
  readonly marks: TurnNodeData;
  /** Zero for a card that the board has yet to measure. */
  readonly knownHeight: number;
}

const CardFrame = ({ card, marks, knownHeight }: CardFrameProps) => {
  const zoom = useContext(CardZoomContext);
  const streaming = useVisualStreaming(card.id, card.status);
  const tileHeight = useTileHeight(card, marks.resized, zoom === "near" ? 0 : knownHeight);
  useChatRenderedSignal(card.id, card.assistantMessage !== "");
  // Where there is a card, an answer will be read soon.
  useEffect(prepareTypesetter, []);

  return (
    <article
      className={frameClasses(card, marks, streaming)}
      data-result={card.status}
      data-selected={marks.isSelected || undefined}
      data-on-path={marks.onPath || undefined}
      style={tileHeight > 0 && !marks.resized ? { height: tileHeight } : undefined}
    >
      {marks.isSelected && <ResizeHandles nodeId={card.id} />}
      {marks.hasParent && <i className="react-flow__handle react-flow__handle-top connected" />}
      {tileHeight === 0 && (
        <>
          {zoom === "near" ? (
            <CardHeader card={card} marks={marks} streaming={streaming} />
          ) : (
            <header className="turn-header" />
          )}
          {isManualCard(card) ? (
            <ManualEditor nodeId={card.id} savedText={card.userMessage} resized={marks.resized} />
          ) : (
            <CardBody card={card} resized={marks.resized} streaming={streaming} />
          )}
        </>
      )}
      {zoom === "far" && <FarQuestion card={card} />}
      {zoom !== "near" && marks.hasKeys && (
        <div className="turn-far-actions">
          <ActionsOfCard card={card} marks={marks} />
        </div>
      )}
      {marks.hasChildren && <i className="react-flow__handle react-flow__handle-bottom connected" />}
    </article>
  );
};

/**
 * From afar a card's content is hidden and only gives it its height. So a card that comes into view there, with a height
 * that is known, goes without content until it is seen from near or changes. Zero once it needs its content.
 */
const useTileHeight = (card: Card, resized: boolean, distantHeight: number): number => {
  const [tile, setTile] = useState(distantHeight > 0 ? { card, resized, height: distantHeight } : null);
  const holds = tile !== null && distantHeight > 0 && tile.card === card && tile.resized === resized;
  if (tile && !holds) setTile(null);
  return holds ? tile.height : 0;
};

const frameClasses = (card: Card, marks: TurnNodeData, streaming: boolean): string =>
  [
    "turn-node",
    marks.isNewlyCompleted
      ? "turn-node-newly-completed"
      : marks.isSelected
        ? "turn-node-selected"
        : marks.onPath && "turn-node-path",
    marks.isFlagged && "turn-node-flagged",
    streaming && isAgentCard(card) && "turn-node-running",
    marks.isLongPressDragging && "mobile-node-dragging",
    marks.resized && "turn-node-resized",
    isManualCard(card) && "turn-node-manual",
  ]
    .filter(Boolean)
    .join(" ");

/** More than four lines of the widest card hold. */
const farQuestionLength = 400;

const FarQuestion = ({ card }: { readonly card: Card }) => (
  <div className="turn-far">
    <p>{clipUnits(useQuestionText(card), farQuestionLength)}</p>
  </div>
);
