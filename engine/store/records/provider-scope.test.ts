/*
 * Checks that case, outer spaces, the default port, a fragment and end slashes do not change an
 * endpoint's identity, and pins its exact text.
 */
import { expect, test } from "vitest";
import { providerEndpointIdentity } from "./provider-scope.ts";

test("spellings of one address are one endpoint", () => {
  const spellings = ["https://Models.Example:443/v1//#top", " HTTPS://models.example/v1 ", "https://models.example/v1"];
  expect(new Set(spellings.map((text) => providerEndpointIdentity("openai", text))).size).toBe(1);
  expect(providerEndpointIdentity("google", null)).toBe('["v1","google",""]');
});
