/*
 * Holds the demonstrations that a message can ask for by name, each with a help text in two
 * languages and a function that gets the rest of the message. The answering script looks one up
 * and awaits it, or lists the help texts after its usual work. The demonstrations act through the
 * agent, so their text, activities and questions belong to the running turn. An error that one
 * lets through ends that turn as failed.
 */
import { posix } from "node:path";
import type { RemoteQuestion } from "#engine/remote/devices/question-sets.ts";
import { mebibyte } from "#engine/shared/bytes.ts";
import { homePath, projectPath } from "../../home/home-folder.ts";
import type { Agent } from "../agent.ts";
import type { AskOptions } from "../questions.ts";

/**
 * The help is spread into the agent's pick, which takes the Chinese text first, so the order of
 * the pair matters.
 */
export interface Sample {
  /** In Chinese and in English. */
  readonly help: readonly [string, string];
  /** The argument is what follows the name. */
  readonly run: (agent: Agent, argument: string) => Promise<void>;
}

/**
 * "20" closes the questions after 20 seconds, while "20 steer" lets the agent go on after 20
 * seconds and leaves them open for a late answer. Without a number, the first kind stays open
 * until it is answered or the turn is stopped, and the second waits 5 seconds.
 */
const ask = async (agent: Agent, argument: string): Promise<void> => {
  const [seconds] = /\d+/.exec(argument) ?? [];
  const milliseconds = seconds === undefined ? undefined : Number(seconds) * 1_000;
  // With both words in the argument, "steer" wins, as it is tried first.
  const answerDelivery = (["steer", "queued"] as const).find((way) => argument.includes(way));
  const options: AskOptions = answerDelivery
    ? { waitMs: milliseconds ?? 5_000, answerDelivery }
    : { expireAfterMs: milliseconds };
  await agent.say(agent.pick("我有几个问题。", "I have some questions."));
  const answers = await agent.ask(questions(agent, argument.includes("secret")), options);
  // Null stands for skipped questions as well as for a time that ran out.
  await agent.say(answers ?? agent.pick("没有收到回答。", "There was no answer."));
  // Time for an answer that comes late.
  if (answers === null && answerDelivery) await writeLong(agent, "2000 200");
};

/**
 * One question with a single choice, one with several and one with free text, which alone can be
 * secret. The ids are the keys by which answers are looked up, and the headers begin the lines
 * that the agent gets back, such as "- Days: Saturday, Sunday".
 */
const questions = (agent: Agent, isSecret: boolean): readonly RemoteQuestion[] => [
  {
    id: "harbour",
    header: agent.pick("港口", "Harbour"),
    question: agent.pick("渡船从哪里出发？", "Where does the ferry leave from?"),
    options: [
      { label: agent.pick("北港", "North harbour"), description: agent.pick("退潮时无水", "Falls dry at low water") },
      { label: agent.pick("南港", "South harbour"), description: agent.pick("水总是够深", "Always deep enough") },
    ],
  },
  {
    id: "days",
    header: agent.pick("日期", "Days"),
    question: agent.pick("哪几天开船？", "On which days does it run?"),
    multiSelect: true,
    options: ["Saturday", "Sunday", "Monday"].map((label) => ({ label, description: "" })),
  },
  {
    id: "name",
    header: agent.pick("船名", "Name"),
    question: agent.pick("船叫什么？", "What is the ferry called?"),
    isSecret,
  },
];

const writeLong = async (agent: Agent, argument: string): Promise<void> => {
  // The first number is the length, the second the speed: "400 200" writes at most 400 characters,
  // 20 every 100 ms, in about two seconds. With one number, the speed stays at 1,000.
  const [length = 30_000, speed = 1_000] = (argument.match(/\d+/g) ?? []).map(Number);
  const line = "The moon pulls the sea, and so the water rises twice a day. ";
  const lines = Array.from({ length: Math.ceil(length / 70) }, (_, index) => `${index + 1}. ${line}`);
  await agent.say(lines.join("\n").slice(0, length), speed);
};

/**
 * Copies two pictures of the project into the agent's folder, so that they appear there as new
 * files, and then links to the copies.
 */
const drawPictures = async (agent: Agent): Promise<void> => {
  const { home } = agent.workplace;
  const [day, night] = [posix.join(agent.directory, "day.png"), posix.join(agent.directory, "night.png")];
  await agent.act("tool", "draw", async () => {
    await home.write(day, await home.read(`${projectPath}/images/tide.png`));
    await home.write(night, await home.read(`${projectPath}/images/tide-at-night.png`));
  });
  // Names the night picture as a revision of the day picture. It travels in the title of the image
  // link, and is percent-encoded there because the quotes in the JSON would end the title early.
  const marker = JSON.stringify({ version: 1, output: night, inputs: [day], relationship: "revision" });
  await agent.say(agent.pick("一张图片，以及它的修改版：", "A picture, and a revision of it:"));
  // The phone folds away only a picture of which there is nothing to say.
  await agent.say(`![Generated image](${day})\n\n![By night](${night} "mos-image-v1:${encodeURIComponent(marker)}")`);
  await agent.say(`![As an SVG](${projectPath}/images/tide.svg)`);
};

/** Each in another form of those that agents use. */
const nameFiles = async (agent: Agent): Promise<void> => {
  // Angle brackets allow spaces in a link, and percent codes do without them:
  // "Rule%20of%20100%25.txt" is "Rule of 100%.txt". The relative path is empty when the agent
  // works in the home folder itself, hence the dot.
  await agent.say(
    [
      `- Markdown: [README](${projectPath}/README.md)`,
      `- PDF: [Before you sail](<${projectPath}/docs/Before you sail.pdf>)`,
      `- "%": [Rule of 100%](${projectPath}/docs/Rule%20of%20100%25.txt)`,
      `- PNG: [tide.png](file://${projectPath}/images/tide.png)`,
      `- SVG: [tide.svg](sandbox:${projectPath}/images/tide.svg)`,
      `- ${agent.pick("某一行", "A line")}: [tides.py:8](${projectPath}/src/tides.py:8)`,
      `- ${agent.pick("相对路径", "A relative path")}: [Fish soup](<${posix.relative(agent.directory, homePath) || "."}/recipes/Fish soup.md>)`,
      `- ${agent.pick("不存在", "Missing")}: [gone.txt](${projectPath}/gone.txt)`,
    ].join("\n"),
  );
};

const makeLargeFile = async (agent: Agent, argument: string): Promise<void> => {
  const path = posix.join(agent.directory, "large.bin");
  // No number, or zero, gives 20, and 500 is cut to 100. The whole file is built in memory before
  // it is written, so the cap also bounds that.
  const size = Math.min(Number.parseInt(argument, 10) || 20, 100);
  await agent.act("fileChange", path, () => agent.workplace.home.write(path, Buffer.alloc(size * mebibyte, "tide")));
  await agent.say(`[large.bin](${path}), ${size} MB`);
};

const showActivities = async (agent: Agent): Promise<void> => {
  await agent.act("plan", "Look, change, test", async () => "1. Look\n2. Change\n3. Test");
  await agent.act("webSearch", "spring tide");
  await agent.act("mcp", "tide-gauge: read", async () => '{ "metres": 3.1 }');
  await agent.act("subagent", "Ask a colleague");
  // The agent marks the activity as failed and throws the error again. Without the catch, the turn
  // would end here.
  await agent.act("command", "python -m pytest", () => Promise.reject(new Error("1 failed"))).catch(() => undefined);
  const { activities } = agent.turn;
  // Pushed by hand, since act sets no status but running, completed and failed.
  activities.push({ id: "declined", kind: "command", title: "rm -r docs", status: "declined" });
  activities.push({
    id: "codex:connection",
    kind: "tool",
    status: "running",
    title: "Connection interrupted; retrying",
  });
  await agent.say("正在压缩上下文 / Compacting context");
  await agent.say("```\n正在压缩上下文 / Compacting context\n```");
  // Removes the interrupted connection, which is still the last entry because say adds no
  // activities. An act between the push and this line would lose its own entry instead.
  activities.pop();
};

/** As when somebody works at the computer itself. */
const grow = async (agent: Agent, argument: string): Promise<void> => {
  // Null puts the first card at the root of a conversation, and each further card hangs below the
  // one before. The agent's begin resolves when the card exists, not when its turn is over, so
  // these turns can overlap.
  let parentId: string | null = null;
  // No number, or zero, gives 3 cards, and 50 is cut to 20.
  for (let left = Math.min(Number(argument) || 3, 20); left > 0; left -= 1) {
    parentId = await agent.begin(parentId, "!long 400 200");
    await agent.pause(agent.workplace.pace.activityMs);
  }
  await agent.say(agent.pick("画布上有了新的对话。", "There is a new conversation on the canvas."));
};

const restart = async (agent: Agent): Promise<void> => {
  await agent.say(agent.pick("正在重启。", "The app restarts."));
  agent.workplace.restart();
  // Keeps the turn running for a minute after the call, instead of letting it end as done at once.
  await agent.pause(60_000);
};

/**
 * Nothing catches this on the way to Agents, which ends the turn with the message as its error.
 * "!fail disk full" shows "disk full".
 */
const fail = async (_agent: Agent, argument: string): Promise<void> => {
  throw new Error(argument || "工作目录不可用");
};

const openAnother = async (agent: Agent, argument: string): Promise<void> => {
  agent.workplace.openAnother(argument || "Second computer");
  await agent.say(agent.pick("新电脑正在启动。", "Another computer starts."));
};

const sample = (chinese: string, english: string, run: Sample["run"]): Sample => ({ help: [chinese, english], run });

/** What a message can ask for, as "!name argument". */
export const samples: Readonly<Record<string, Sample>> = {
  ask: sample(
    "提问；可加秒数、`steer`、`queued` 或 `secret`",
    "questions; add seconds, `steer`, `queued` or `secret`",
    ask,
  ),
  long: sample(
    "长文：`!long 30000 1000`（字数、每秒字数）",
    "a long text: `!long 30000 1000` for length and speed",
    writeLong,
  ),
  image: sample("图片", "pictures", drawPictures),
  files: sample("各种文件链接", "links to files of all kinds", nameFiles),
  large: sample("大文件：`!large 20`（MB）", "a large file: `!large 20` for 20 MB", makeLargeFile),
  work: sample("各种活动", "all kinds of activities", showActivities),
  grow: sample("自己开始的对话", "a conversation that begins by itself", grow),
  fail: sample("以所给文字失败", "a failure with the words that follow", fail),
  restart: sample("重启电脑上的应用", "a restart of the computer's app", restart),
  another: sample("再开一台电脑，可加名字", "another computer, with the name that follows", openAnother),
};
