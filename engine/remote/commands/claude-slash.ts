import { remoteFailures } from "#engine/language/failures/remote-failures.ts";
import { createError, failureText } from "#engine/shared/failures.ts";
import { type ClaudeCommand, validateClaudeCommand } from "./claude-commands.ts";
import { assert, isOneOf } from "./value-checks.ts";

/** What the user typed after a slash command's name. A failure tells how the command is used. */
export const parseClaudeSlashArguments = (name: string, argumentText: string): ClaudeCommand => {
  const text = argumentText.trim();
  if (!text) return { name };
  switch (name) {
    case "advisor":
      assert(isOneOf(["fable", "opus", "sonnet", "off"], text), "Usage: /advisor [fable|opus|sonnet|off]");
      return { name, action: "select", target: text };
    case "autocompact":
      assert(/^(?:auto|\d+(?:\.\d+)?[kKmM]?)$/.test(text), "Usage: /autocompact [auto|100k–1m]");
      return { name, action: "select", target: text };
    case "design":
      assert(isOneOf(["consent", "revoke"], text), "Usage: /design [consent|revoke]");
      return { name, action: text };
    case "import":
      assert(text === "codex", "Usage: /import [codex]");
      return { name, target: text };
    case "mcp":
      return parseMcp(text);
    case "plugin":
      return parsePlugin(text);
    case "output-style":
      return { name, action: "select", target: text };
    case "export":
      return { name, target: text };
    default:
      throw createError(remoteFailures.commandTakesNothing, { command: `/${name}` });
  }
};

const parseMcp = (text: string): ClaudeCommand => {
  const [, action, target] = /^(reconnect|enable|disable)(?:\s+(.+))?$/s.exec(text) ?? [];
  const isComplete = action !== undefined && (action !== "reconnect" || target !== undefined);
  assert(isComplete, "Usage: /mcp [reconnect <server|all>|enable|disable [server|all]]");
  return { name: "mcp", action, target: target ?? "all" };
};

const pluginShortForms: ReadonlyMap<string, string> = new Map([
  ["i", "install"],
  ["remove", "uninstall"],
]);

const parsePlugin = (text: string): ClaudeCommand => {
  const words = splitCommandArguments(text);
  const first = words.shift() ?? "";
  let action = pluginShortForms.get(first) ?? first;
  if (action === "marketplace") {
    const part = words.shift() ?? "list";
    action = `marketplace-${part === "rm" ? "remove" : part}`;
  }
  let scope: string | undefined;
  const names: string[] = [];
  for (let word = words.shift(); word !== undefined; word = words.shift()) {
    if (word === "--scope" || word === "-s") {
      scope = words.shift();
      assert(scope !== undefined, failureText(remoteFailures.noScope));
    } else if (word.startsWith("--scope=")) {
      scope = word.slice("--scope=".length);
    } else if (word === "--available" && action === "list") {
      action = "available";
    } else if (word !== "--json") {
      assert(!word.startsWith("-"), failureText(remoteFailures.pluginOptionUnknown, { option: word }));
      names.push(word);
    }
  }
  assert(names.length <= 1, failureText(remoteFailures.severalPluginNames));
  const command: unknown = { name: "plugin", action, target: names[0], scope };
  validateClaudeCommand(command);
  return command;
};

/** Splits as a shell does: quotes keep blanks together, a backslash takes the next character as it is. */
export const splitCommandArguments = (text: string): string[] => {
  const words: string[] = [];
  let word: string | undefined;
  let quote = "";
  let escaping = false;
  for (const character of text) {
    if (escaping) {
      word = (word ?? "") + character;
      escaping = false;
    } else if (character === "\\" && quote !== "'") {
      escaping = true;
    } else if (character === quote) {
      quote = "";
    } else if (!quote && (character === '"' || character === "'")) {
      quote = character;
      word ??= "";
    } else if (!quote && /\s/.test(character)) {
      if (word !== undefined) words.push(word);
      word = undefined;
    } else {
      word = (word ?? "") + character;
    }
  }
  assert(!quote && !escaping, failureText(remoteFailures.quoteOpen));
  return word === undefined ? words : [...words, word];
};
