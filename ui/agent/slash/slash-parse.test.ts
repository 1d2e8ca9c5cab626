/*
 * Pins down how a draft splits into name and arguments: outer space goes, spaces and line breaks
 * within the arguments stay, and a name needs a letter right behind the slash.
 */
import { expect, test } from "vitest";
import { findCommand, parseSlashCommand } from "./slash-parse.ts";

test.each([
  ["  /Review  the  tides \n", { name: "review", args: "the  tides" }],
  ["/plugin:Fix_all\nfirst\nsecond", { name: "plugin:fix_all", args: "first\nsecond" }],
  ["/", null],
  ["/ review", null],
  ["review", null],
  ["/1st", null],
  ["/usr/bin", null],
  ["/wow! that", null],
])("%j is read as %j", (text, command) => {
  expect(parseSlashCommand(text)).toEqual(command);
});

test("a command is found by its aliases too", () => {
  const settings = { name: "settings", aliases: ["config"] };
  expect(findCommand([{ name: "new" }, settings], "config")).toBe(settings);
});
