import { type Area, safeAreaInset, visibleArea } from "#ui/shared/viewport.ts";
import { bottomOf, grownBy, sharedArea } from "../geometry/areas.ts";
import { usableArea, type WindowFacts } from "../geometry/usable-area.ts";
import { canvasBoard, noticeStack, statusStack } from "./guide-elements.ts";

/** The values of overflow with which an element shows nothing outside of itself. */
const cutting = /auto|scroll|hidden|clip/;

/** What of the page can be seen, at one moment. */
export class Sight {
  readonly usable: Area;
  /** As if there were no notices on the screen. */
  readonly usableWithoutNotices: Area;
  readonly #board = canvasBoard();
  readonly #seenIn = new Map<Element | null, Area>();

  constructor() {
    const facts = readWindow();
    this.usable = usableArea(facts);
    this.usableWithoutNotices = usableArea({ ...facts, noticesBottom: null });
    this.#seenIn.set(null, grownBy(facts.seen, -4));
  }

  /** The element with `margin` around it, as far as no edge cuts it off; null when none of it is in sight. */
  partOf(element: Element, margin = 4): Area | null {
    const box = boxOf(element);
    if (!box) return null;
    const seen = this.#areaSeenIn(element.parentElement);
    const { width, height } = sharedArea(box, seen);
    return width > 0 && height > 0 ? sharedArea(grownBy(box, margin), seen) : null;
  }

  /** Half of the page's elements share their ancestors, so each is asked once. */
  #areaSeenIn(element: Element | null): Area {
    const known = this.#seenIn.get(element);
    if (known) return known;
    const outside = this.#areaSeenIn(element?.parentElement ?? null);
    const seen = element ? this.#cutBy(element, outside) : outside;
    this.#seenIn.set(element, seen);
    return seen;
  }

  #cutBy(element: Element, outside: Area): Area {
    const { overflowX, overflowY } = getComputedStyle(element);
    const cutsX = cutting.test(overflowX) || element === this.#board;
    const cutsY = cutting.test(overflowY) || element === this.#board;
    if (!cutsX && !cutsY) return outside;
    const box = element.getBoundingClientRect();
    const inside = sharedArea(outside, {
      left: box.left + element.clientLeft,
      top: box.top + element.clientTop,
      width: element.clientWidth,
      height: element.clientHeight,
    });
    return {
      ...outside,
      ...(cutsX && { left: inside.left, width: inside.width }),
      ...(cutsY && { top: inside.top, height: inside.height }),
    };
  }
}

/** Null for an element that is not drawn. */
export const boxOf = (element: Element | null): Area | null => {
  const box = element?.getBoundingClientRect();
  return box && box.width > 0 && box.height > 0
    ? { left: box.left, top: box.top, width: box.width, height: box.height }
    : null;
};

const readWindow = (): WindowFacts => {
  const notices = [noticeStack(), statusStack()].flatMap((stack) =>
    stack?.childElementCount ? (boxOf(stack) ?? []) : [],
  );
  return {
    window: { width: window.innerWidth, height: window.innerHeight },
    seen: visibleArea(),
    insets: {
      top: safeAreaInset("top"),
      right: safeAreaInset("right"),
      bottom: safeAreaInset("bottom"),
      left: safeAreaInset("left"),
    },
    noticesBottom: notices.length > 0 ? Math.max(...notices.map(bottomOf)) : null,
  };
};
