/*
 * Finds the command that a message names and runs its script; when there is none, the caller goes
 * on with its usual work. The scripts act through the agent, so that their steps show on the card
 * as activities and text.
 */
import { posix } from "node:path";
import { compactionNotices } from "#engine/language/notice-lines.ts";
import type { Agent } from "../agent.ts";

/** Does what a command of the agent's own asks. False when the message is none. */
export const runAgentCommand = async (agent: Agent): Promise<boolean> => {
  // From "/compact now" this takes "compact". A text without a leading slash leaves the name
  // empty, which is no key of the map.
  const [, name = ""] = /^\/(\S+)/.exec(agent.turn.message.text.trim()) ?? [];
  // A command type sent along with the message wins over the text, and an unknown type does not
  // fall back to it.
  const run = commands.get(agent.turn.message.turnCommand?.type ?? name);
  await run?.(agent);
  return run !== undefined;
};

const compact = async (agent: Agent): Promise<void> => {
  await agent.act("tool", "正在压缩上下文 / Compacting context");
  const { "zh-CN": chinese, en: english } = compactionNotices.compacted;
  // Of Codex the phone knows this very text, and shows it in the user's language.
  await agent.say(agent.turn.message.turnCommand ? chinese : agent.pick(chinese, english));
};

const init = async (agent: Agent): Promise<void> => {
  const path = posix.join(agent.directory, "AGENTS.md");
  await agent.act("fileChange", path, async () => {
    await agent.workplace.home.write(
      path,
      "# For agents\n\nWritten by an emulated agent, which knows nothing of this folder.\n",
    );
  });
  await agent.say(agent.pick(`已写入 [AGENTS.md](${path})。`, `[AGENTS.md](${path}) is written.`));
};

/**
 * No work is passed to act, so no diff is run: the activity completes after its pause, and the
 * findings are fixed text.
 */
const review = async (agent: Agent): Promise<void> => {
  await agent.act("command", "git diff");
  await agent.say(
    agent.pick(
      "模拟的审查，两条意见：\n\n1. **[P1]** `height` 不检查 `low` 是否大于 `high`。[tides.py:9](src/tides.py:9)\n2. **[P3]** 常数 `PERIOD` 可以说明来源。[tides.py:5](src/tides.py:5)",
      "An emulated review with two findings:\n\n1. **[P1]** `height` takes a `low` above `high`. [tides.py:9](src/tides.py:9)\n2. **[P3]** `PERIOD` could name its source. [tides.py:5](src/tides.py:5)",
    ),
  );
};

/**
 * Stands below the scripts because the map reads these constants as the module loads.
 */
const commands = new Map([
  ["compact", compact],
  ["init", init],
  ["review", review],
  ["code-review", review],
]);
