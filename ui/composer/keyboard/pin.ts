import { type Band, heightOf, visibleBand } from "./visible-band.ts";

/** How the composer makes room for the keyboard, and answers a finger that drags beside it. */
export interface KeyboardAvoidance {
  /** Brings the field above the keyboard; while `byHand`, the composer stays where the user has put it. */
  keepVisible(byHand: boolean): void;
  /** Follows a finger by so many pixels, upwards. */
  drag(distance: number): void;
  /** The keyboard is gone. */
  release(): void;
  /** The composer is gone. */
  dispose(): void;
}

const margin = 8;
const pinnedClass = "composer-shell--input-focused";
const variables = ["top", "offset", "height", "inset"] as const;

/**
 * The composer of an empty canvas lies in the middle of the window, and would move with every step of the keyboard. It
 * is pinned where it was instead, and rises only as far as it must. The styles read the four variables set here.
 */
export const pinOverCanvas = (shell: HTMLElement, surface: HTMLElement): KeyboardAvoidance => {
  let pin: { restingTop: number; offset: number; topBeforeDrag?: number } | null = null;

  const set = (name: (typeof variables)[number], pixels: number): void =>
    shell.style.setProperty(`--composer-focus-${name}`, `${pixels}px`);

  const pinned = () => {
    if (pin) return pin;
    pin = { restingTop: topOf(surface), offset: 0 };
    set("top", topOf(shell) - originOf(shell.offsetParent));
    set("inset", verticalInset(surface));
    shell.classList.add(pinnedClass);
    return pin;
  };

  const shift = (pixels: number): void => {
    pinned().offset += pixels;
    set("offset", pinned().offset);
  };

  const release = (): void => {
    if (!pin) return;
    pin = null;
    shell.classList.remove(pinnedClass);
    for (const name of variables) shell.style.removeProperty(`--composer-focus-${name}`);
    shell.scrollTop = 0;
  };

  return {
    keepVisible: (byHand) => {
      const { restingTop } = pinned();
      const band = visibleBand();
      if (byHand) return set("height", roomBelow(topOf(shell), band));
      shell.scrollTop = 0;
      set("height", Math.max(0, heightOf(band) - 2 * margin));
      const { top, height } = surface.getBoundingClientRect();
      const aim = Math.max(band.top + margin, Math.min(restingTop, band.bottom - margin - height));
      if (Math.abs(aim - top) > 0.5) shift(aim - top);
    },
    drag: (distance) => {
      const held = pinned();
      const band = visibleBand();
      const top = topOf(shell);
      held.topBeforeDrag ??= top;
      const rise = shareOfDrag(distance, shell, { up: top - band.top - margin, down: held.topBeforeDrag - top });
      shift(-rise);
      set("height", roomBelow(top - rise, band));
      shell.scrollTop += distance - rise;
      held.restingTop = topOf(surface);
    },
    release,
    dispose: release,
  };
};

/** How much of a drag moves a box; the rest scrolls what is in it. Upwards the box moves first, downwards last. */
export const shareOfDrag = (
  distance: number,
  { scrollTop }: Pick<Element, "scrollTop">,
  room: { readonly up: number; readonly down: number },
): number =>
  distance > 0
    ? Math.min(distance, Math.max(0, room.up))
    : -Math.min(Math.max(0, -distance - scrollTop), Math.max(0, room.down));

/** The shell may begin above what is seen. Counted from there, the room would cut off its field. */
const roomBelow = (top: number, band: Band): number => Math.max(0, band.bottom - margin - top);

const topOf = (element: Element): number => element.getBoundingClientRect().top;

/** Where a child with `top: 0` would lie. */
const originOf = (parent: Element | null): number => (parent ? topOf(parent) + parent.clientTop - parent.scrollTop : 0);

const verticalInset = (element: Element): number => {
  const { paddingTop, paddingBottom, borderTopWidth, borderBottomWidth } = getComputedStyle(element);
  const widths = [paddingTop, paddingBottom, borderTopWidth, borderBottomWidth];
  return widths.reduce((sum, width) => sum + (Number.parseFloat(width) || 0), 0);
};
