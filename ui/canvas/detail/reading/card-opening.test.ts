/*
 * Tests which card the panel shows next, given the opening so far, the state of the store and
 * whether the selection came from outside. Several tests feed one result into the next call, as
 * the panel's life would. Where nothing may change, `toBe` demands the same object back, not just
 * an equal one.
 */
import { expect, test } from "vitest";
import { toNodeView } from "#engine/store/records/record-views.ts";
import { sampleNode } from "#engine/store/testing/sample-records.ts";
import { nextOpening, noOpening, type OpeningState } from "./card-opening.ts";

/**
 * The selected id need not be among `nodeIds`; the test of a card that is gone relies on this.
 */
const stateOf = (selectedNodeId: string, nodeIds = ["root", "leaf"]): OpeningState => ({
  nodes: new Map(nodeIds.map((id) => [id, toNodeView(sampleNode({ id }))])),
  selectedNodeId,
  detailTopRequest: null,
});

/**
 * Tests can share it, since `nextOpening` returns a new object instead of changing the one it is
 * given.
 */
const leaf = nextOpening(noOpening, stateOf("leaf"), true);

test("the panel goes with the canvas's selection, but not with the one that reading makes", () => {
  expect(nextOpening(leaf, stateOf("root"), true)).toMatchObject({ nodeId: "root", visit: { arrival: "selected" } });
  expect(nextOpening(leaf, stateOf("root"), false)).toBe(leaf);
});

test("a request waits for its card to be selected, and is met once", () => {
  const detailTopRequest = { nodeId: "root", requestId: 1 };
  expect(nextOpening(leaf, { ...stateOf("leaf"), detailTopRequest }, false)).toBe(leaf);
  const asked = { ...stateOf("root"), detailTopRequest };
  const root = nextOpening(leaf, asked, true);
  expect(root).toMatchObject({ nodeId: "root", visit: { arrival: "top" } });
  // The request is recognised as met by identity, so both calls must pass the same object.
  expect(nextOpening(root, asked, false)).toBe(root);
  const back = nextOpening(root, { ...asked, selectedNodeId: "leaf" }, true);
  // Leaving for the leaf has kept `servedRequest`, so the return to the root is a plain selection.
  expect(nextOpening(back, asked, true)).toMatchObject({ nodeId: "root", visit: { arrival: "selected" } });
});

test("a card that reading had selected can still be opened from the canvas", () => {
  const asked = { ...stateOf("root"), detailTopRequest: { nodeId: "root", requestId: 1 } };
  // `fromOutside` is false here: a new request that names the selected card is enough.
  expect(nextOpening(leaf, asked, false)).toMatchObject({ nodeId: "root", visit: { arrival: "top" } });
});

test("a card that is gone makes way for the selected one, or for nothing", () => {
  expect(nextOpening(leaf, stateOf("root", ["root"]), false).nodeId).toBe("root");
  expect(nextOpening(leaf, stateOf("root", []), false).nodeId).toBeNull();
});

test("a message on its way is read on when a computer has made a card of it", () => {
  const placeholder = nextOpening(noOpening, stateOf("delivery:1", ["root", "delivery:1"]), true);
  const { nodes, ...state } = stateOf("leaf");
  const delivery = { clientId: "delivery:1", state: "sent", startedAt: 1 } as const;
  // The leaf carries the placeholder's id as its `clientId`, and the placeholder itself is no
  // longer in the map.
  const confirmed = new Map(Array.from(nodes, ([id, card]) => [id, id === "leaf" ? { ...card, delivery } : card]));
  const opening = nextOpening(placeholder, { ...state, nodes: confirmed }, true);
  expect(opening.nodeId).toBe("leaf");
  // A plain selection would show the leaf too, but with a new visit; the kept one proves the
  // handover.
  expect(opening.visit).toBe(placeholder.visit);
});
