import { afterEach, expect, test, vi } from "vitest";
import { isUuid, newId } from "./identifiers.ts";

afterEach(() => void vi.unstubAllGlobals());

test("makes a version 4 id where the web view cannot", () => {
  vi.stubGlobal("crypto", { getRandomValues: (bytes: Uint8Array) => bytes.fill(0xff) });
  expect(newId()).toBe("ffffffff-ffff-4fff-bfff-ffffffffffff");
  expect(isUuid(newId())).toBe(true);
});
