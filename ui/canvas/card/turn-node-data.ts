import type { Node } from "@xyflow/react";

/**
 * What the board tells a card. The card reads its own record from the store by the node's id, so nothing here changes
 * while an answer grows. (A type, not an interface: the canvas component asks for a plain record.)
 */
export type TurnNodeData = {
  /** The card is the selected one or one of its ancestors. */
  readonly onPath: boolean;
  readonly isSelected: boolean;
  readonly isFlagged: boolean;
  readonly isNewlyCompleted: boolean;
  readonly isLongPressDragging: boolean;
  /** The keys are at the card or in it. */
  readonly hasKeys: boolean;
  /** The card has a stored size, which its content fills. */
  readonly resized: boolean;
  /** A line ends at the card's top: its parent is on the board. */
  readonly hasParent: boolean;
  /** A line starts at the card's bottom. */
  readonly hasChildren: boolean;
};

export type CanvasTurnNode = Node<TurnNodeData, "turn">;
