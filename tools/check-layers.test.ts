/*
 * Feeds small made-up maps of files to `layerFaults` and compares the whole list of faults, so one
 * fault too many fails a test just as a missing one does. The cases cover refused imports,
 * permitted ones, and circles among files and among folders.
 */
import { expect, test } from "vitest";
import { layerFaults } from "./check-layers.ts";

/**
 * Only the circles need `others`: an import is judged by its path even when its target is not in
 * the map, but it then adds nothing to the graphs.
 */
const faultsOf = (file: string, text: string, others: Readonly<Record<string, string>> = {}) =>
  layerFaults(new Map([[file, text], ...Object.entries(others)]));

test.each([
  ["from a higher layer", "engine/store/a.ts", 'import { b } from "#engine/backend/b.ts";', "is lower than"],
  [
    "from a higher layer, on demand",
    "engine/store/a.ts",
    'const b = await import("#engine/host/b.ts");',
    "is lower than",
  ],
  [
    "from the engine into the interface",
    "engine/host/a.ts",
    'import type { B } from "#ui/shared/b.ts";',
    "is lower than",
  ],
  [
    "over a wall without a door",
    "engine/store/a.ts",
    'export { b } from "../shared/b.ts";',
    'write "#engine/shared/b.ts"',
  ],
  ["a service into the interface", "ui/store/a.ts", 'import { Sync } from "#engine/backend/sync.ts";', "only types"],
  [
    "a service into a pure rule",
    "engine/store/records/a.ts",
    'import { b } from "../repository/b.ts";',
    "takes only types",
  ],
  ["the bridge", "engine/host/a.ts", 'import { App } from "@capacitor/app";', "only engine/platform"],
])("refuses an import %s", (_, file, text, problem) => {
  expect(faultsOf(file, `// first line\n${text}`)).toEqual([expect.stringMatching(`^${file}:2: .*${problem}`)]);
});

test("lets through what goes down, stays in the room, or brings types alone", () => {
  // All of this is open to "ui/store": a pure place, a neighbour in the room, types from a lower
  // room, two pure files, and a package, which resolves to no path.
  const text = [
    'import {\n  a,\n  b,\n} from "#engine/shared/a.ts";',
    'import { c } from "./c.ts";',
    'import type { Api } from "#engine/host/api/workspace-api.ts";',
    'import { mergeCards } from "#engine/store/records/cards.ts";',
    'import { speechModels } from "#engine/dictation/speech-models.ts";',
    'import { useState } from "react";',
  ].join("\n");
  expect(faultsOf("ui/store/a.ts", text)).toEqual([]);
});

test("names a circle once, also one of types", () => {
  // Whether an import brings only types plays no part in the graph, so this circle counts like any
  // other.
  const faults = faultsOf("engine/store/a.ts", 'import type { B } from "./b.ts";', {
    "engine/store/b.ts": 'import "./a.ts";',
  });
  expect(faults).toEqual(["imports in a circle: engine/store/a.ts → engine/store/b.ts → engine/store/a.ts"]);
});

test("names a circle of neighbouring folders, though no file is in one", () => {
  // The way out runs through a.ts and the way back through c.ts, which do not import each other.
  // The import of "../canvas-events.ts" adds no edge, because that file stands beside the two
  // folders and not in one.
  const faults = faultsOf("ui/canvas/card/a.ts", 'import "../board/b.ts";', {
    "ui/canvas/board/b.ts": 'import "../canvas-events.ts";',
    "ui/canvas/board/lines/c.ts": 'import "../../card/d.ts";',
    "ui/canvas/canvas-events.ts": "",
    "ui/canvas/card/d.ts": "",
  });
  expect(faults).toEqual(["imports in a circle: ui/canvas/card → ui/canvas/board → ui/canvas/card"]);
});
