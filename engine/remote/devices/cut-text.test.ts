import { expect, test } from "vitest";
import { truncationMarker, withCutCodeOpened } from "./cut-text.ts";

test.each<[string, string, boolean]>([
  ["prose", "and so on.\n\n# Next\n\nMore.", false],
  ["prose before code with a language", "so:\n\n```py\n# a\n```\n\nMore.", false],
  ["prose before code without one", "so:\n\n```\n# a\n```\n\nMore.", false],
  ["code before code with a language", "a = 1\n# b\n```\nThen:\n```py\nc\n", true],
  ["code that ends without more", "a = 1\n# b\n```", true],
  ["code before prose", "a = 1\n\n# b\n```\n\nMore.", true],
])("a text cut inside %s", (_, rest, isCode) => {
  const text = truncationMarker + rest;
  expect(withCutCodeOpened(text)).toBe(isCode ? `${truncationMarker}\`\`\`\n${rest}` : text);
  expect(withCutCodeOpened(rest)).toBe(rest);
});
