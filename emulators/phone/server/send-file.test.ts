/*
 * Checks that dots and escapes cannot lead a path out of its folder.
 */
import { sep } from "node:path";
import { expect, test } from "vitest";
import { fileBelow } from "./send-file.ts";

test("a path names files below its folder and no others", () => {
  const folder = `${sep}data${sep}page`;
  const inside = {
    "/a/b.js": ["a", "b.js"],
    "/a/../b%20c.js": ["b c.js"],
    "/../../etc/passwd": ["etc", "passwd"],
    "/%2e%2e%2fsecret": ["secret"],
  };
  for (const [path, parts] of Object.entries(inside))
    expect(fileBelow(folder, path)).toBe([folder, ...parts].join(sep));
  // The first is a broken escape; the second decodes to a name with a null byte.
  for (const path of ["/%", "/a%00b"]) expect(fileBelow(folder, path), path).toBeNull();
});
