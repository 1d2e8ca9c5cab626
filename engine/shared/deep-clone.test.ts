import { expect, test } from "vitest";
import { deepClone } from "./deep-clone.ts";

test("shares no object with the original, whatever its keys are called", () => {
  const original = JSON.parse('{"cards": [{"at": null}], "receipts": {"__proto__": {"read": true}}}');
  const copy = deepClone(original);
  expect(JSON.stringify(copy)).toBe(JSON.stringify(original));
  copy.cards[0].at = 1;
  for (const receipt of Object.values<{ read: boolean }>(copy.receipts)) receipt.read = false;
  expect(JSON.stringify(original)).toContain('{"at":null}');
  expect(JSON.stringify(original)).toContain('{"read":true}');
});
