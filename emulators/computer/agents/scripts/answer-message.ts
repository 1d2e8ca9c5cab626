/*
 * Chooses what an agent does with a message: a sample, then a trouble, then a command of the
 * agent, and some real file work if none of them fits. Agents awaits the result once per turn,
 * ends the turn, stores the card, and then calls the function it got, if any. The trouble path is
 * the one that returns such a function.
 */
import { posix } from "node:path";
import { ownField } from "#engine/shared/plain-data.ts";
import type { Agent } from "../agent.ts";
import { runAgentCommand } from "./agent-commands.ts";
import { type Sample, samples } from "./samples.ts";
import { type Trouble, troubles } from "./troubles.ts";

/** What a script leaves to be done when its turn has ended. */
export type Afterwards = (() => void) | undefined;

/** What an emulated agent does with a message. It understands nothing, but what it does with files is real. */
export const answerMessage = async (agent: Agent): Promise<Afterwards> => {
  const { turn, workplace } = agent;
  await agent.pause(workplace.pace.firstMs);
  // "!long 400 200" gives the name "long" and the argument "400 200". The s flag lets the argument
  // run over several lines; a text without the mark leaves both empty.
  const [, name = "", argument = ""] = /^!(\S+)\s*(.*)$/s.exec(turn.message.text.trim()) ?? [];
  const sample = ownField(samples, name);
  const trouble = ownField(troubles, name);
  if (sample) await sample.run(agent, argument);
  else if (trouble) return await announceTrouble(agent, trouble, argument);
  else if (!(await runAgentCommand(agent))) await doSomeWork(agent);
  // What the user added since the last say is still waiting. Another say quotes it and takes it
  // off the list; otherwise it would begin a turn of its own after this one.
  if (agent.additions.length > 0) await agent.say(agent.pick("也收到了。", "I have read this, too."));
  return undefined;
};

/** Files the message, and tells what came with it and what else can be seen. */
const doSomeWork = async (agent: Agent): Promise<void> => {
  const { turn, directory, workplace } = agent;
  const { home } = workplace;
  await agent.think(
    agent.pick(
      "模拟的 Agent 不会思考。它把消息写进一个文件，这样至少有真实的改动可看。",
      "An emulated agent does not think. It writes the message into a file, so that there is a real change to look at.",
    ),
  );
  await agent.act("command", `ls ${directory}`, async () =>
    (await home.list(directory)).map(({ name, isFolder }) => name + (isFolder ? "/" : "")).join("\n"),
  );
  const path = posix.join(directory, "messages.md");
  await agent.act("fileChange", path, async () => {
    // When the file cannot be read, as before the first message, it starts with a heading.
    const before = await home.read(path).catch(() => "# Messages\n");
    // Line breaks become spaces, so that each message stays a single list item.
    await home.write(path, `${before}\n- ${turn.message.text.replaceAll("\n", " ")}`);
  });
  await agent.say(
    agent.pick(`已把消息写进 [messages.md](${path})。`, `Your message is now in [messages.md](${path}).`),
  );
  const { remarks = [] } = turn.message;
  const arrived = [...remarks, ...turn.attachments.map(({ name }) => name)];
  if (arrived.length > 0) {
    await agent.say([agent.pick("一同收到：\n", "With it came:\n"), ...arrived.map((one) => `- ${one}`)].join("\n"));
  }
  await agent.say(
    agent.pick(
      `*这是模拟的 Agent，它的文件在这台机器的 \`${home.place}\`。* 它还能演示：`,
      `*This agent is emulated. Its files lie in \`${home.place}\` on this machine.* It can also show:`,
    ),
  );
  await agent.say(listOf(agent, samples), pasteSpeed);
  await agent.say(
    agent.pick("也可以让这台电脑出半分钟的故障：", "And the computer can have trouble, for half a minute:"),
  );
  await agent.say(listOf(agent, troubles), pasteSpeed);
};

/**
 * Characters per second. The agent writes every 100 ms, so the lists grow by 200 characters at a
 * time.
 */
const pasteSpeed = 2_000;

const listOf = (agent: Agent, entries: Readonly<Record<string, Pick<Sample, "help">>>): string =>
  Object.entries(entries)
    .map(([name, { help }]) => `- \`!${name}\` ${agent.pick(...help)}`)
    .join("\n");

const usualSeconds = 30;

/** The trouble begins once its announcement has reached the phone. */
const announceTrouble = async (agent: Agent, trouble: Trouble, argument: string): Promise<Afterwards> => {
  // "10 abc" means 10 seconds and the value "abc". Without a leading number it is 30 seconds, and
  // the whole argument is the value.
  const [, seconds = usualSeconds, value = ""] = /^(\d+)?\s*(.*)$/s.exec(argument) ?? [];
  await agent.say(`${agent.pick(`接下来 ${seconds} 秒：`, `For ${seconds} seconds:`)} ${agent.pick(...trouble.help)}`);
  await agent.pause(1_000);
  // Nothing goes wrong yet: Agents calls this after the final state of the card is stored. If the
  // turn is stopped during the lines above, they throw, and the trouble never starts.
  return () => agent.workplace.misbehave(trouble.faults(value), Number(seconds));
};
