import type { Area } from "#ui/shared/viewport.ts";
import { bottomOf, centreXOf, clamp, rightOf, type Size } from "../../guide/placement/geometry/areas.ts";

/** Everything in the pixels of the window. */
export interface GuideRoom {
  readonly window: Size;
  /** What the phone keeps for itself at the top and at the bottom. */
  readonly insets: { readonly top: number; readonly bottom: number };
  readonly dialog: Area;
  /** The row that the guide speaks of, or the first of the buttons. */
  readonly anchor: Area;
  /** The buttons, and the notes under them while there are any. */
  readonly controls: readonly Area[];
  readonly notes: readonly Area[];
}

export interface CoachBox {
  readonly width: number;
  readonly maxHeight: number;
}

const margin = 12;
const widestCoach = 340;

export const coachBox = (room: GuideRoom): CoachBox => {
  const [top, bottom] = verticalLimits(room);
  return { width: Math.min(widestCoach, room.window.width - 2 * margin), maxHeight: bottom - top };
};

/** Beside the dialog where there is room, else over it: below what the guide speaks of, or above. */
export const placeActivityGuide = (room: GuideRoom, coach: Size): Pick<Area, "left" | "top"> => {
  const { dialog, anchor, controls, notes } = room;
  const [topLimit, bottomLimit] = verticalLimits(room);
  const at = (left: number, top: number) => ({ left, top: clamp(top, topLimit, bottomLimit - coach.height) });
  const neededWidth = coach.width + 2 * margin;

  const controlsEnd = Math.max(...[anchor, ...controls, ...notes].map(rightOf));
  if (notes.length > 0 && room.window.width - controlsEnd >= neededWidth) return at(controlsEnd + margin, anchor.top);
  if (dialog.left >= neededWidth) return at(dialog.left - margin - coach.width, anchor.top);

  const left = clamp(dialog.left + 8, margin, room.window.width - coach.width - margin);
  const below = Math.max(...[anchor, ...notes].map(bottomOf)) + margin;
  const hasRoomBelow = below + coach.height <= bottomLimit;
  return at(left, hasRoomBelow ? below : anchor.top - margin - coach.height);
};

const verticalLimits = ({ window, insets }: GuideRoom): readonly [top: number, bottom: number] => [
  Math.max(margin, insets.top),
  window.height - Math.max(margin, insets.bottom),
];

export const iconNoteWidth = (dialog: Area): number => Math.min(92, (dialog.width - 24 - 6) / 2);

/** Each of the three notes under its button, the middle one below the others. None while a button is missing. */
export const placeIconNotes = (
  dialog: Area,
  [first, middle, last]: readonly Area[],
  [firstHeight = 0, middleHeight = 0, lastHeight = 0]: readonly number[],
): readonly Area[] => {
  if (!first || !middle || !last) return [];
  const width = iconNoteWidth(dialog);
  const top = Math.max(...[first, middle, last].map(bottomOf)) + 10;
  const note = (left: number, noteTop: number, height: number): Area => ({
    left: clamp(left, dialog.left + 8, rightOf(dialog) - width - 8),
    top: noteTop,
    width,
    height,
  });
  const lastNote = note(last.left, top, lastHeight);
  return [
    // Under a mouse the buttons are closer together than the notes are wide.
    note(Math.min(rightOf(first), lastNote.left - 2) - width, top, firstHeight),
    note(centreXOf(middle) - width / 2, top + Math.max(firstHeight, lastHeight) + 6, middleHeight),
    lastNote,
  ];
};
