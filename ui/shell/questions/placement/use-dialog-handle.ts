/*
 * Ties the placement of the question dialog to its lifetime in React and turns drags and arrow
 * keys on its handle into moves. The layout effect starts a placement from the position stored for
 * the request, and both handlers reach it through a ref. Each move starts from the measured
 * corner, and the resulting position is stored at the end of a drag or after each key step.
 */
import { type KeyboardEvent, type PointerEvent, type RefObject, useLayoutEffect, useRef } from "react";
import { trackDrag } from "#ui/shared/gestures/track-drag.ts";
import { changeQuestionEntry, type Position, questionEntry } from "../state/question-store.ts";
import { keepDialogPlaced, type PlacedDialog } from "./keep-dialog-placed.ts";

const keyStep = 16;
const directions: Readonly<Record<string, Position>> = {
  ArrowLeft: { x: -1, y: 0 },
  ArrowRight: { x: 1, y: 0 },
  ArrowUp: { x: 0, y: -1 },
  ArrowDown: { x: 0, y: 1 },
};

export interface DialogHandle {
  readonly onPointerDown: (event: PointerEvent<HTMLElement>) => void;
  readonly onKeyDown: (event: KeyboardEvent) => void;
}

/** Keeps the dialog placed, and returns the handlers of the handle that moves it. */
export const useDialogHandle = (dialog: RefObject<HTMLElement | null>, requestId: string): DialogHandle => {
  const placed = useRef<PlacedDialog>(null);
  const endDrag = useRef<() => void>(null);
  useLayoutEffect(() => {
    if (!dialog.current) return undefined;
    const placement = keepDialogPlaced(dialog.current, questionEntry(requestId).position);
    placed.current = placement;
    return () => {
      endDrag.current?.();
      placement.stop();
    };
  }, [dialog, requestId]);

  // Stores the position as the placement corrected it, not as the pointer or key asked for it.
  const remember = (): void => changeQuestionEntry(requestId, { position: placed.current?.position() ?? null });

  const onPointerDown = (event: PointerEvent<HTMLElement>): void => {
    const start = placed.current?.corner();
    if (!start || !event.isPrimary || event.button !== 0) return;
    endDrag.current?.();
    const { dataset } = event.currentTarget;
    const listener = {
      onStart: () => {
        dataset.dragging = "true";
      },
      // The corner is the one from the press, so a correction at the window's edge does not add up
      // over the moves.
      onMove: (dx: number, dy: number) => placed.current?.moveTo({ x: start.x + dx, y: start.y + dy }),
      onEnd: () => {
        // The mark is set only in onStart, so a press that never became a drag stores no position.
        if (dataset.dragging) remember();
        delete dataset.dragging;
      },
    };
    endDrag.current = trackDrag(event.currentTarget, event, listener, event.pointerType === "touch");
  };

  const onKeyDown = (event: KeyboardEvent): void => {
    const direction = directions[event.key];
    const start = placed.current?.corner();
    // Other keys leave before preventDefault and keep their usual effect.
    if (!direction || !start) return;
    event.preventDefault();
    placed.current?.moveTo({ x: start.x + keyStep * direction.x, y: start.y + keyStep * direction.y });
    remember();
  };

  return { onPointerDown, onKeyDown };
};
