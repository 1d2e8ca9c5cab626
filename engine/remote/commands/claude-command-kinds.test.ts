import { expect, test } from "vitest";
import { unknownClaudeCommands } from "./claude-command-kinds.ts";

test("of a computer's commands, those are new that the app has not in any form", () => {
  const names = ["_internal", "clear", "mcp", "doctor", "permissions", "constructor"];
  const commands = [...names.map((name) => ({ name })), { name: "tides", aliases: ["settings", "water"] }];
  expect(unknownClaudeCommands(commands)).toEqual([{ name: "constructor" }, { name: "tides", aliases: ["water"] }]);
});
