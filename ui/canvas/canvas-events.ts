import type { SyntheticEvent } from "react";

const stop = (event: SyntheticEvent): void => event.stopPropagation();

/** Escape is let through: it belongs to the panel or dialog around, wherever the focus is. */
const stopKey = (event: SyntheticEvent<Element, KeyboardEvent>): void => {
  if (event.nativeEvent.key !== "Escape") event.stopPropagation();
};

/** Handlers for a control inside a card, so that using it does not open or move the card as well. */
export const keptFromCanvas = { onClick: stop, onDoubleClick: stop, onPointerDown: stop, onKeyDown: stopKey } as const;
