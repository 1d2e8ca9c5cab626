import { type MouseEvent, type PointerEvent, type SyntheticEvent, useRef } from "react";

/**
 * The handlers of the layer around a dialog. A press closes when it begins and ends beside the box. All events end here:
 * React hands them on to the components around, wherever in the page their elements stand. Only files may be dropped
 * anywhere.
 */
export const useLayerEvents = (onBackdropPress: () => unknown) => {
  // Selecting a text and letting go outside the box also ends in a click on the layer.
  const pressBeganHere = useRef(false);
  const hasSeenFirstClick = useRef(false);
  return {
    ...endingHere,
    onPointerDown: (event: PointerEvent) => {
      event.stopPropagation();
      pressBeganHere.current = isOnLayer(event);
    },
    onMouseDown: (event: MouseEvent) => {
      event.stopPropagation();
      // The focus stays in the box.
      if (isOnLayer(event)) event.preventDefault();
    },
    onClickCapture: (event: MouseEvent) => {
      // The second half of a double press on whatever opened the dialog must neither answer nor close it.
      if (event.detail <= 1) hasSeenFirstClick.current = true;
      if (!hasSeenFirstClick.current) event.stopPropagation();
    },
    onClick: (event: MouseEvent) => {
      event.stopPropagation();
      if (pressBeganHere.current && isOnLayer(event)) onBackdropPress();
    },
  };
};

const isOnLayer = ({ target, currentTarget }: SyntheticEvent): boolean => target === currentTarget;

const endHere = (event: SyntheticEvent): void => event.stopPropagation();

const endingHere = {
  onDoubleClick: endHere,
  onKeyDown: endHere,
  onPaste: endHere,
  onPointerMove: endHere,
  onPointerUp: endHere,
  onSubmit: endHere,
  onTouchEnd: endHere,
  onTouchMove: endHere,
  onTouchStart: endHere,
  onWheel: endHere,
};
