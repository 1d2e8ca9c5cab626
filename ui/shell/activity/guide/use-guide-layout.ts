/*
 * Measures the dialog's elements, has guide-placement.ts work out the positions and writes them
 * into the styles of the coach panel and the notes. This happens in a layout effect, before the
 * browser paints, and again when a measured element or the viewport changes or the list scrolls.
 * Up to phase 2 the panel is placed by the row, which is also brought into view; in phase 3 by the
 * first button. Widths have to be written before heights are read, since the text wraps by them.
 */
import { type RefObject, useLayoutEffect } from "react";
import { type Area, safeAreaInset, subscribeToViewport } from "#ui/shared/viewport.ts";
import type { GuidePhase } from "./guide-course.ts";
import { coachBox, type GuideRoom, iconNoteWidth, placeActivityGuide, placeIconNotes } from "./guide-placement.ts";

interface GuideLayoutOptions {
  readonly phase: GuidePhase;
  /** The row that the guide speaks of; undefined while it is not listed. */
  readonly rowId: string | undefined;
  readonly language: string;
  /** The list was scrolled by script. */
  readonly onScrolled: () => void;
}

/** Keeps the guided row in view, and the coach and the notes beside what they speak of. */
export const useGuideLayout = (
  coach: RefObject<HTMLElement | null>,
  { phase, rowId, language, onScrolled }: GuideLayoutOptions,
): void => {
  // biome-ignore lint/correctness/useExhaustiveDependencies: another row or other words take other room
  useLayoutEffect(() => {
    const panel = coach.current;
    const parts = panel && findParts(panel);
    // Outside a dialog, or in one without the list, nothing is placed or observed.
    if (!parts) return undefined;
    // Looked up once per run of the effect, so another row or phase has to come in through the
    // dependencies.
    const { dialog, list, row, notes } = parts;

    const place = (): void => placeParts(panel, parts, phase);
    const layOut = (): void => {
      if (row && phase < 3) {
        scrollIntoList(list, row);
        // Called even when the row was in view already and nothing moved.
        onScrolled();
      }
      place();
    };
    layOut();
    // From then on it glides.
    const frame = requestAnimationFrame(() => panel.setAttribute("data-guide-placed", ""));

    const sizes = new ResizeObserver(layOut);
    // An observer also reports once when it begins to observe, so layOut soon runs a second time.
    for (const element of [dialog, panel, list, row, ...notes]) if (element) sizes.observe(element);
    const stopListening = subscribeToViewport(layOut);
    // Only `place`, not `layOut`: that would pull the row back into view whenever the reader
    // scrolls away from it.
    list.addEventListener("scroll", place, { passive: true });
    return () => {
      cancelAnimationFrame(frame);
      sizes.disconnect();
      stopListening();
      list.removeEventListener("scroll", place);
    };
  }, [coach, phase, rowId, language, onScrolled]);
};

interface Parts {
  readonly dialog: HTMLElement;
  readonly list: HTMLElement;
  readonly row: HTMLElement | null;
  readonly buttons: readonly HTMLElement[];
  readonly notes: readonly HTMLElement[];
}

const findParts = (panel: HTMLElement): Parts | null => {
  const dialog = panel.closest("dialog");
  const list = dialog?.querySelector<HTMLElement>(".notification-inbox-list");
  if (!dialog || !list) return null;
  return {
    dialog,
    list,
    row: list.querySelector<HTMLElement>("[data-activity-guide-target]"),
    buttons: [...dialog.querySelectorAll<HTMLElement>("[data-activity-jump]")],
    notes: [...dialog.querySelectorAll<HTMLElement>("[data-activity-icon-help]")],
  };
};

/**
 * Scrolls no further than needed: with a list from 100 to 500 and a row from 480 to 600, by 100. A
 * row that begins above the list is aligned at its top, even if it also ends below.
 */
const scrollIntoList = (list: HTMLElement, row: HTMLElement): void => {
  const [outer, inner] = [list.getBoundingClientRect(), row.getBoundingClientRect()];
  if (inner.top < outer.top) list.scrollTop += inner.top - outer.top;
  else if (inner.bottom > outer.bottom) list.scrollTop += inner.bottom - outer.bottom;
};

const placeParts = (panel: HTMLElement, { dialog, row, buttons, notes }: Parts, phase: GuidePhase): void => {
  const dialogBox = dialog.getBoundingClientRect();
  const controls = buttons.map((button) => button.getBoundingClientRect());
  const anchor = phase < 3 ? row?.getBoundingClientRect() : controls[0];
  // Without a row or button to go by, the panel keeps its last place.
  if (!anchor) return;
  const room: GuideRoom = {
    window: { width: window.innerWidth, height: window.innerHeight },
    insets: { top: safeAreaInset("top"), bottom: safeAreaInset("bottom") },
    dialog: dialogBox,
    anchor,
    controls,
    notes: placeNotes(notes, dialogBox, controls),
  };
  const { width, maxHeight } = coachBox(room);
  // The width has to be set before `offsetHeight` is read below, which makes the browser lay the
  // panel out anew.
  Object.assign(panel.style, { width: `${width}px`, maxHeight: `${maxHeight}px` });
  const { left, top } = placeActivityGuide(room, { width, height: panel.offsetHeight });
  panel.style.translate = `${left}px ${top}px`;
};

const placeNotes = (notes: readonly HTMLElement[], dialog: Area, buttons: readonly Area[]): readonly Area[] => {
  if (notes.length === 0) return [];
  // As with the panel, the width comes first, since the heights measured next depend on it.
  for (const { style } of notes) style.width = `${iconNoteWidth(dialog)}px`;
  const places = placeIconNotes(
    dialog,
    buttons,
    notes.map(({ offsetHeight }) => offsetHeight),
  );
  // Notes and places are paired by index, so the notes must stand in the DOM in the order of the
  // buttons. With a button missing there are no places, and the notes stay where they are.
  for (const [index, { left, top }] of places.entries()) {
    const note = notes[index];
    if (note) note.style.translate = `${left}px ${top}px`;
  }
  return places;
};
