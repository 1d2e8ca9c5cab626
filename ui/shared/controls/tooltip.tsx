/*
 * Wraps a button in a span that listens for gestures, and shows a text bubble next to it while the
 * `open` state is true. The gestures set that state; the bubble then mounts into `document.body`,
 * is measured and placed, and can set the same state back to false on an outside press, Escape,
 * scrolling or resizing. Closing unmounts the bubble, and its listeners for keys, scrolling and
 * resizing go with it.
 */
import {
  type ButtonHTMLAttributes,
  cloneElement,
  type ReactElement,
  type RefObject,
  useEffect,
  useId,
  useLayoutEffect,
  useRef,
  useState,
} from "react";
import { createPortal } from "react-dom";
import type { Unsubscribe } from "#engine/shared/unsubscribe.ts";
import { useOutsidePress } from "../dismiss/use-outside-press.ts";
import { createTooltipGestures } from "./tooltip-gestures.ts";
import { placeTooltip } from "./tooltip-placement.ts";
import "./tooltip.css";

interface TooltipProps {
  readonly text: string;
  readonly children: ReactElement<ButtonHTMLAttributes<HTMLElement>>;
}

/** Explains its child to mouse, keys and finger alike, also while the child is disabled. */
export const Tooltip = ({ text, children }: TooltipProps) => {
  const id = useId();
  const anchorRef = useRef<HTMLSpanElement>(null);
  const [open, setOpen] = useState(false);
  // Made once per mounted tooltip, so that a press under way survives a render. `setOpen` keeps
  // its identity, so holding on to the first one is fine.
  const [gestures] = useState(() => createTooltipGestures(setOpen));
  // Hands `endPress` to React as the cleanup and does not call it here: it runs when the tooltip
  // unmounts.
  useEffect(() => gestures.endPress, [gestures]);

  const { disabled, style, "aria-describedby": describedBy } = children.props;
  return (
    <>
      <span ref={anchorRef} className="tooltip-anchor" {...gestures.anchorHandlers}>
        {cloneElement(children, {
          title: undefined,
          "aria-describedby": [describedBy, open && id].filter(Boolean).join(" ") || undefined,
          // A disabled button would keep the events of a press from the anchor.
          style: disabled ? { ...style, pointerEvents: "none" } : style,
        })}
      </span>
      {open && <Bubble id={id} text={text} anchorRef={anchorRef} setOpen={setOpen} />}
    </>
  );
};

interface BubbleProps {
  readonly id: string;
  readonly text: string;
  readonly anchorRef: RefObject<HTMLElement | null>;
  readonly setOpen: (open: boolean) => void;
}

const Bubble = ({ id, text, anchorRef, setOpen }: BubbleProps) => {
  const bubbleRef = useRef<HTMLDivElement>(null);
  useOutsidePress([anchorRef, bubbleRef], () => setOpen(false));
  useEffect(() => subscribeToDismissal(() => setOpen(false)), [setOpen]);

  // biome-ignore lint/correctness/useExhaustiveDependencies: another text has another size
  useLayoutEffect(() => {
    // The size is known only once the text is in the page. A layout effect runs after that but
    // before the browser paints, so the bubble is not seen in a wrong place first.
    if (bubbleRef.current && anchorRef.current) moveToAnchor(bubbleRef.current, anchorRef.current);
  }, [anchorRef, text]);

  return createPortal(
    <div ref={bubbleRef} id={id} role="tooltip" className="tooltip">
      {text}
    </div>,
    document.body,
  );
};

/** Escape, and whatever may move the anchor away from under the bubble. */
const subscribeToDismissal = (close: () => void): Unsubscribe => {
  // One abort takes all three listeners off again.
  const listening = new AbortController();
  const options = { capture: true, signal: listening.signal };
  window.addEventListener("keydown", ({ key }) => key === "Escape" && close(), options);
  // Capturing matters here: the scrolling of an inner container does not bubble up to `window`.
  window.addEventListener("scroll", close, options);
  window.addEventListener("resize", close, options);
  return () => listening.abort();
};

/**
 * Both rectangles and the window size are measured from the corner of the viewport, so no scroll
 * offset is added. The bubble must be in the page already, or its size would be zero.
 */
const moveToAnchor = (bubble: HTMLElement, anchor: HTMLElement): void => {
  const size = { width: window.innerWidth, height: window.innerHeight };
  const { left, top } = placeTooltip(anchor.getBoundingClientRect(), bubble.getBoundingClientRect(), size);
  bubble.style.left = `${left}px`;
  bubble.style.top = `${top}px`;
};
