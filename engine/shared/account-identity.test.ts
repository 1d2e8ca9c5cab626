import { expect, test } from "vitest";
import { accountColor } from "./account-identity.ts";

test("an account keeps the colour that other devices give it", () => {
  // From the published hashes of "a" and "foobar".
  expect(accountColor("a")).toBe(`hsl(${(0xe40c292c % 360_000) / 1_000} 72% 65%)`);
  expect(accountColor("foobar")).toBe(`hsl(${(0xbf9cf968 % 360_000) / 1_000} 72% 65%)`);
});
