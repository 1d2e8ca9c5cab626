/*
 * Checks that a sent card takes the selection and the view only while the reader has stayed with
 * its parent, and that walking up from a card always terminates.
 */
import { expect, test } from "vitest";
import { highlightPathIds, selectionAfterSend, shouldFollowSentNode } from "./card-choice.ts";

test.each([
  ["a first card is selected whatever was", null, "other", "sent", false],
  ["the reader is where the message was written", "parent", "parent", "sent", true],
  ["the reader is there already", "parent", "sent", "sent", true],
  ["the reader has turned to another card", "parent", "other", "other", false],
])("after a send: %s", (_, parentId, currentSelectedNodeId, selected, follows) => {
  expect(selectionAfterSend({ parentId, sentNodeId: "sent", currentSelectedNodeId })).toBe(selected);
  const sentNode = { nodeId: "sent", canvasId: "sea", parentId };
  expect(shouldFollowSentNode({ sentNode, currentCanvasId: "sea", currentSelectedNodeId })).toBe(follows);
  // Another canvas on screen rules out following, even in the rows where the selection alone would
  // allow it.
  expect(shouldFollowSentNode({ sentNode, currentCanvasId: "sky", currentSelectedNodeId })).toBe(false);
});

test("a path ends at a missing parent and at a loop", () => {
  // From "c" the walk passes "b" and "a", then stops because "gone" has no card; "side" is a
  // sibling branch, so it stays out.
  const parents = { a: "gone", b: "a", c: "b", side: "a", x: "y", y: "x" };
  const cards = new Map(Object.entries(parents).map(([id, parentId]) => [id, { id, parentId }]));
  const paths = ["c", "x", "gone", null].map((id) => [...highlightPathIds(cards, id)]);
  expect(paths).toEqual([["c", "b", "a"], ["x", "y"], [], []]);
});
