import type { Area } from "#ui/shared/viewport.ts";
import type { ToolBox } from "../guide-marks.ts";
import {
  areaAround,
  bottomOf,
  centreXOf,
  centreYOf,
  clamp,
  gapBetween,
  rightOf,
  type Size,
  type Spot,
} from "./areas.ts";

export interface ToolSurroundings {
  readonly usable: Area;
  readonly composer: Area | null;
  readonly coach: Size;
  readonly tools: readonly ToolBox[];
  /** How high each note is drawn, by its tool's index; missing until it has been. */
  readonly noteHeights: readonly (number | undefined)[];
}

interface ToolPlaces {
  readonly notes: readonly ToolBox[];
  readonly coach: Spot;
}

const margin = 12;
const gap = 8;

/** The notes stand at their tools, and the coach above them; in a low window it may have to stand beside. */
export const placeToolNotes = (around: ToolSurroundings): ToolPlaces => {
  const { usable, composer, coach } = around;
  const gridTop = Math.min(...gridOfNotes({ ...around, coach: { ...coach, height: 0 } }).map(({ area }) => area.top));
  const isLow = gridTop < usable.top + coach.height + 28;
  const coachRoom = coach.width + margin;
  if (!isLow || !composer || composer.left - usable.left < coachRoom + margin) {
    const notes = notesAtTools(around);
    return { notes, coach: spotAboveNotes(around, notes) };
  }
  const rest = { ...usable, left: usable.left + coachRoom, width: usable.width - coachRoom };
  return {
    notes: notesAtTools({ ...around, usable: rest, coach: { ...coach, height: 0 } }),
    coach: { left: usable.left + margin, top: usable.top + margin },
  };
};

/**
 * A note for each tool, close to it and clear of all others, so that nobody takes it for a neighbour's. Where that cannot
 * be, the notes stand in a grid above the composer.
 */
const notesAtTools = (around: ToolSurroundings): readonly ToolBox[] => {
  const grid = gridOfNotes(around);
  return findNotesAtTools(around, grid) ?? grid;
};

/** Over the middle of the tools. */
const spotAboveNotes = ({ usable, coach, tools }: ToolSurroundings, notes: readonly ToolBox[]): Spot => {
  const row = areaAround(tools.map(({ area }) => area)) ?? usable;
  const notesTop = Math.min(bottomOf(usable), ...notes.map(({ area }) => area.top));
  return {
    left: clampLeft(usable, centreXOf(row) - coach.width / 2, coach.width),
    top: Math.max(usable.top + margin, notesTop - coach.height - 44),
  };
};

const clampLeft = (usable: Area, left: number, width: number): number =>
  clamp(left, usable.left + margin, rightOf(usable) - width - margin);

/** As the tools follow each other in the composer. */
const gridOrder = [2, 3, 4, 0, 1, 5];
const columns = 3;
const usualHeight = 96;

const gridOfNotes = ({ usable, composer, coach, tools, noteHeights }: ToolSurroundings): readonly ToolBox[] => {
  const row = composer ?? { ...usable, top: bottomOf(usable) };
  const widest = usable.width - 2 * margin;
  const rowWidth = Math.min(widest, Math.max(320, composer?.width ?? widest));
  const width = Math.min(160, (rowWidth - (columns - 1) * gap) / columns);
  const gridWidth = columns * width + (columns - 1) * gap;
  const left = clampLeft(usable, centreXOf(row) - gridWidth / 2, gridWidth);

  const ordered = gridOrder.flatMap((index) => tools.find((tool) => tool.index === index) ?? []);
  const heights = ordered.map(({ index }) => noteHeights[index] ?? usualHeight);
  const rowHeights = [heights.slice(0, columns), heights.slice(columns)].map((ofRow) => Math.max(0, ...ofRow));
  const [firstRow = 0, secondRow = 0] = rowHeights;
  const height = firstRow + (secondRow && gap + secondRow);
  // Not so high that the coach had no room above.
  const top = Math.max(usable.top + coach.height + 28, row.top - height - 16);
  return ordered.map(({ index }, place) => ({
    index,
    area: {
      left: left + (place % columns) * (width + gap),
      top: place < columns ? top : top + firstRow + gap,
      width,
      height: rowHeights[Math.floor(place / columns)] ?? usualHeight,
    },
  }));
};

interface Layout {
  readonly notes: readonly PlacedNote[];
  /** What its notes cost together, whatever follows. */
  readonly cost: number;
}

interface PlacedNote {
  readonly tool: ToolBox;
  readonly area: Area;
  readonly distance: number;
  /** To each tool, its own among them, by the tool's index. */
  readonly distances: readonly number[];
  /** High where the note leans to one side, or to another tool. */
  readonly strayCost: number;
}

interface Candidate {
  readonly layout: Layout;
  readonly note: PlacedNote;
  readonly cost: number;
  /** Its cost, and how good the place is for this note alone. */
  readonly rank: number;
}

/** The tools with the least choice come first. */
const searchOrder = [5, 0, 1, 2, 3, 4];
/** So many half-made layouts are followed up at a time. */
const beamWidth = 96;
const farthest = 120;
const leastGap = 6;

/** Sets note after note and keeps the best layouts so far; null when no layout has room for all. */
const findNotesAtTools = (around: ToolSurroundings, grid: readonly ToolBox[]): readonly ToolBox[] | null => {
  const topLimit = Math.min(...grid.map(({ area }) => area.top));
  let beam: readonly Layout[] = [{ notes: [], cost: 0 }];
  for (const index of searchOrder) {
    const tool = around.tools.find((other) => other.index === index);
    const inGrid = grid.find((note) => note.index === index);
    if (!tool || !inGrid) continue;
    const size = { width: inGrid.area.width, height: around.noteHeights[index] ?? inGrid.area.height };
    const spots = new NoteSpots(tool, size, around, topLimit);
    beam = beam
      .flatMap((layout) => candidatesIn(layout, spots))
      .sort((one, other) => one.rank - other.rank)
      .slice(0, beamWidth)
      .map(({ layout, note, cost }) => ({ notes: [...layout.notes, note], cost }));
  }
  const notes = beam[0]?.notes.map(({ tool, area }) => ({ index: tool.index, area }));
  return notes?.sort((one, other) => one.index - other.index) ?? null;
};

const candidatesIn = (layout: Layout, spots: NoteSpots): readonly Candidate[] => {
  const candidates: Candidate[] = [];
  for (const note of spots.beside(layout.notes)) {
    if (layout.notes.some(({ area }) => gapBetween(note.area, area) < leastGap)) continue;
    const cost = layout.cost + note.distance + confusionWith(note, layout.notes);
    candidates.push({ layout, note, cost, rank: cost + note.strayCost });
  }
  return candidates;
};

/** High where one of two notes is about as close to the other's tool as that note itself. */
const confusionWith = (note: PlacedNote, others: readonly PlacedNote[]): number => {
  const confusion = (one: PlacedNote, other: PlacedNote): number =>
    Math.max(0, one.distance - (other.distances[one.tool.index] ?? farthest) + 4);
  return 100 * others.reduce((sum, other) => sum + confusion(note, other) + confusion(other, note), 0);
};

/** Where one note may stand. Many layouts ask for the same spots, and each is measured once. */
class NoteSpots {
  readonly #tool: ToolBox;
  readonly #size: Size;
  readonly #around: ToolSurroundings;
  readonly #topLimit: number;
  readonly #measured = new Map<number, Map<number, PlacedNote | null>>();

  constructor(tool: ToolBox, size: Size, around: ToolSurroundings, topLimit: number) {
    this.#tool = tool;
    this.#size = size;
    this.#around = around;
    this.#topLimit = topLimit;
  }

  /** Spots near the tool and clear of all tools, flush with one of them, with a third of the screen or with a note. */
  *beside(notes: readonly PlacedNote[]): Generator<PlacedNote> {
    const { tools, usable } = this.#around;
    const { area } = this.#tool;
    const { width, height } = this.#size;
    const taken = [...tools, ...notes].map((other) => other.area);
    const lefts = [
      usable.left,
      usable.left + usable.width / 3 + 6,
      usable.left + (2 * usable.width) / 3,
      area.left,
      rightOf(area) - width,
      centreXOf(area) - width / 2,
      ...taken.flatMap((other) => [other.left - width - gap, rightOf(other) + gap]),
    ].map((left) => clampLeft(usable, left, width));
    const tops = [
      area.top,
      bottomOf(area) - height,
      centreYOf(area) - height / 2,
      ...taken.flatMap((other) => [other.top - height - gap, bottomOf(other) + gap]),
    ].map((top) => clamp(top, this.#topLimit, bottomOf(usable) - height - 4));

    const distinctTops = new Set(tops);
    for (const left of new Set(lefts)) {
      const column = this.#measured.get(left) ?? new Map<number, PlacedNote | null>();
      this.#measured.set(left, column);
      for (const top of distinctTops) {
        const known = column.get(top);
        const note = known === undefined ? this.#measure({ left, top, width, height }) : known;
        if (known === undefined) column.set(top, note);
        if (note) yield note;
      }
    }
  }

  /** Null where the note would be too far from its tool, or too close to any. */
  #measure(area: Area): PlacedNote | null {
    const tool = this.#tool;
    const distance = gapBetween(area, tool.area);
    if (distance > farthest) return null;
    const distances: number[] = [];
    for (const other of this.#around.tools) distances[other.index] = gapBetween(area, other.area);
    if (distances.some((other) => other < leastGap)) return null;
    const lean = Math.hypot(centreXOf(area) - centreXOf(tool.area), centreYOf(area) - centreYOf(tool.area));
    const nearer = distances.reduce((sum, other) => sum + Math.max(0, distance - other), 0);
    return { tool, area, distance, distances, strayCost: 0.15 * lean + 4 * nearer };
  }
}
