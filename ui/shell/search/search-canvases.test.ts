/*
 * Checks the search from the inside out: the excerpt cut from one text, the choice of text within
 * a card, then the walk over several canvases with stored, shown and deleted cards. The last tests
 * use a fake `api.node.tree` and the real app store, both set anew before each test.
 */
import { beforeEach, expect, test, vi } from "vitest";
import { toNodeView } from "#engine/store/records/record-views.ts";
import { sampleNode } from "#engine/store/testing/sample-records.ts";
import { type AppState, initialAppState } from "#ui/store/app-state.ts";
import { appStore } from "#ui/store/app-store.ts";
import { searchCanvases } from "./search-canvases.ts";
import { findNodeSnippet, searchableNodeFields, searchSnippet } from "./search-snippet.ts";

// Case and outer spaces of the query don't matter, and a blank one finds nothing. The long text
// has 70 + 3 + 427 = 500 characters: 50 are kept before the hit and 110 after, with an ellipsis at
// each cut. Ten characters before a hit are too few to cut.
test.each([
  ["xABCy", " abc ", "xABCy"],
  [`${"-".repeat(70)}abc${"+".repeat(427)}`, "ABC", `…${"-".repeat(50)}abc${"+".repeat(110)}…`],
  [`${"-".repeat(10)}abc`, "abc", `${"-".repeat(10)}abc`],
  ["anything", "  ", undefined],
])("in %j, %j is shown as %j", (text, query, snippet) => expect(searchSnippet(text, query)).toBe(snippet));

test("a card is found once, by the first of the chosen texts", () => {
  const card = { userMessage: "Why tides?", assistantMessage: "Tides are the moon's", reasoningMessage: "tides" };
  expect(findNodeSnippet(card, "tides")).toBe("Why tides?");
  // The order of the list makes no difference: the reasoning is named first and matches too, yet
  // the answer's text wins.
  expect(findNodeSnippet(card, "tides", ["reasoningMessage", "assistantMessage"])).toBe("Tides are the moon's");
  expect(findNodeSnippet(card, "moon", ["userMessage"])).toBeUndefined();
});

const tree = vi.fn();
beforeEach(() => {
  vi.stubGlobal("api", { node: { tree } });
  vi.spyOn(console, "warn").mockImplementation(() => {});
  // Resetting also sets the call count back to zero, on which the last test relies.
  tree.mockReset().mockImplementation(async (canvasId: string) => {
    if (canvasId === "broken") throw new Error("Disk error");
    return [card("stored", canvasId), card("below", canvasId, "stored")];
  });
  appStore.setState(initialAppState);
});
/**
 * Ids carry their canvas: card("below", "sea", "stored") becomes "sea below" under "sea stored",
 * so equal names in two canvases don't clash.
 */
const card = (id: string, canvasId: string, parentId: string | null = null, userMessage = "Why tides?") =>
  toNodeView(
    sampleNode({ id: `${canvasId} ${id}`, canvasId, parentId: parentId && `${canvasId} ${parentId}`, userMessage }),
  );
/**
 * Only the title of "sky" contains the query.
 */
const canvases = ["sea", "broken", "sky"].map((id) => ({ id, title: id === "sky" ? "Tides" : id }));
const request = { query: "tides", titles: true, fields: searchableNodeFields };

test("what is shown counts more than what is stored, and an unreadable canvas costs only its own hits", async () => {
  const unsaved = card("unsaved", "sea");
  const changed = card("stored", "sea", null, "Why clouds?");
  // Names the root alone; the card below it has to disappear from the results as well.
  const deletion = { canvasId: "sky", rootNodeId: "sky stored" } as AppState["pendingNodeDeletes"][number];
  appStore.setState({
    currentCanvasId: "sea",
    nodes: new Map([changed, unsaved].map((shown) => [shown.id, shown])),
    pendingNodeDeletes: [deletion],
  });
  const { results, isPartial } = await searchCanvases(canvases, request, new AbortController().signal);
  // In "sea" the stored card is overlaid by its changed text and no longer matches, while the
  // unsaved one is added at the end. "sky" is found by its title only, as its cards wait for
  // deletion. "broken" adds nothing but makes the outcome partial.
  expect(results.map(({ canvasId, nodeId }) => nodeId ?? canvasId)).toEqual(["sea below", "sea unsaved", "sky"]);
  expect(isPartial).toBe(true);
});

test("a search that was replaced reads no further canvas, and titles alone read none", async () => {
  const replaced = new AbortController();
  tree.mockImplementation(async () => {
    // Aborts during the first read, so the loop stops before it asks for the second canvas.
    replaced.abort();
    return [];
  });
  await searchCanvases(canvases, request, replaced.signal);
  expect(tree).toHaveBeenCalledOnce();
  await searchCanvases(canvases, { ...request, fields: [] }, new AbortController().signal);
  // Still the one call from before: without fields, no cards are read.
  expect(tree).toHaveBeenCalledOnce();
});
