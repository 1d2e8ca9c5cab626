/*
 * Checks that a card's view holds back the stored duration while the card is streaming, and gives
 * it once the card is cancelled.
 */
import { expect, test } from "vitest";
import { sampleNode } from "../testing/sample-records.ts";
import { toNodeView } from "./record-views.ts";

test("how long an agent has worked is told once it has ended: until then its computer notes what is past", () => {
  const durationOf = (status: "streaming" | "cancelled") =>
    toNodeView(sampleNode({ status, usage: { _mos: { durationMs: 70 } } })).codexDurationMs;
  expect([durationOf("streaming"), durationOf("cancelled")]).toEqual([undefined, 70]);
});
