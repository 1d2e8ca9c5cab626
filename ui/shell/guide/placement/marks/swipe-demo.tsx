/*
 * Draws a hand on a strip over the page and turns a swipe along it into one call of `onSwipe`. A
 * timer measures the page again and again and keeps the strip's area in state; while that is null,
 * nothing is drawn. Pointer events follow a single press, held in a ref, until it succeeds, is
 * cancelled or ends. A click is handed on to a canvas list tab below.
 */
import { type CSSProperties, type MouseEvent, type PointerEvent, useEffect, useRef, useState } from "react";
import { isSameData } from "#engine/shared/plain-data.ts";
import { isCloseSwipe, isSwipeCancel } from "#ui/shared/gestures/swipe-gestures.ts";
import { type Area, visibleArea } from "#ui/shared/viewport.ts";
import { placeSwipeStrip, type SwipeKind } from "../geometry/swipe-strip.ts";
import { canvasListTabs, coachPanel, detailPanel } from "../page/guide-elements.ts";
import { boxOf, Sight } from "../page/sight.ts";
import { PointingHand } from "./pointing-hand.tsx";
import "./swipe-demo.css";

interface GuideSwipeDemoProps {
  readonly kind: SwipeKind;
  readonly onSwipe: () => void;
}

/** A hand that shows a swipe to the right. The same swipe on it does the same, where the real place is hard to hit. */
export const GuideSwipeDemo = ({ kind, onSwipe }: GuideSwipeDemoProps) => {
  const area = useStripArea(kind);
  const { isDragging, ...gesture } = useSwipeRight(onSwipe);
  // Stays below both hooks, since React needs them called in the same order on every render.
  if (!area) return null;
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions lint/a11y/useKeyWithClickEvents: for keys there are the buttons
    <div
      className={isDragging ? "onboarding-swipe-demo is-dragging" : "onboarding-swipe-demo"}
      data-guide-swipe={kind}
      aria-hidden="true"
      style={{ ...area, "--guide-swipe-distance": `${area.width - 64}px` } as CSSProperties}
      onClick={(event) => {
        event.preventDefault();
        event.stopPropagation();
        pressTabUnder(event);
      }}
      {...gesture}
    >
      <span className="onboarding-swipe-finger">
        <PointingHand />
      </span>
    </div>
  );
};

/** The strip begins over the tab of the canvas list, which the coach invites to tap. No other tap goes through. */
const pressTabUnder = ({ clientX, clientY }: MouseEvent): void => {
  // Lists all the elements at that point, not just the topmost, so the strip does not hide the tab
  // beneath it.
  const under = document.elementsFromPoint(clientX, clientY);
  const tab = canvasListTabs().find((button) => under.includes(button));
  if (tab instanceof HTMLElement) tab.click();
};

const lookIntervalMs = 100;

const useStripArea = (kind: SwipeKind): Area | null => {
  const [area, setArea] = useState<Area | null>(null);
  useEffect(() => {
    const look = (): void => {
      const next = findStripArea(kind);
      // Measuring gives a new object each time. Keeping the old one while its numbers are equal
      // spares a render every 100 ms.
      setArea((current) => (isSameData(current, next) ? current : next));
    };
    look();
    const timer = setInterval(look, lookIntervalMs);
    return () => clearInterval(timer);
  }, [kind]);
  return area;
};

const findStripArea = (kind: SwipeKind): Area | null => {
  // A `Sight` remembers what it has measured, so each look needs a new one to notice scrolling or
  // moved panels.
  const sight = new Sight();
  return placeSwipeStrip(kind, {
    usable: sight.usable,
    screenLeft: visibleArea().left,
    detail: boxOf(detailPanel()),
    tab: boxOf(canvasListTabs().find((tab) => sight.partOf(tab) !== null) ?? null),
    coach: boxOf(coachPanel()),
  });
};

interface Press {
  readonly pointerId: number;
  readonly x: number;
  readonly y: number;
}

const useSwipeRight = (onSwipe: () => void) => {
  // The handlers read the press from the ref at once, without waiting for a render; the state
  // beside it only drives the class name.
  const press = useRef<Press>(null);
  const [isDragging, setDragging] = useState(false);

  const track = (next: Press | null): void => {
    press.current = next;
    setDragging(next !== null);
  };
  const drop = (): void => track(null);

  return {
    isDragging,
    onPointerDown: ({ pointerType, isPrimary, pointerId, clientX, clientY, currentTarget }: PointerEvent): void => {
      if (pointerType === "mouse") return;
      // A second finger is not primary and so ends the press of the first.
      track(isPrimary ? { pointerId, x: clientX, y: clientY } : null);
      // Moves keep coming to the strip after the finger has left it.
      if (isPrimary) currentTarget.setPointerCapture(pointerId);
    },
    onPointerMove: (event: PointerEvent): void => {
      // With no press the right side is undefined, which equals no pointer's id, so moves after a
      // drop end here.
      if (event.pointerId !== press.current?.pointerId) return;
      const [dx, dy] = [event.clientX - press.current.x, event.clientY - press.current.y];
      // Asked first, and it forgets the press: after a move to -13, a later one to 80 no longer
      // counts.
      if (isSwipeCancel(dx, dy)) drop();
      else if (isCloseSwipe(dx, dy)) {
        // Dropped before the call, so further moves of the same finger cannot call `onSwipe`
        // again.
        drop();
        event.preventDefault();
        onSwipe();
      }
    },
    onPointerUp: drop,
    onPointerCancel: drop,
    onLostPointerCapture: drop,
  };
};
