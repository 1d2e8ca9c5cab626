import { fieldsOf, listOf, parseJson, textOf } from "../read-json.ts";
import { transcribeFile } from "../transcription.ts";
import { languageOf, type Message } from "./message.ts";
import { findSample } from "./samples.ts";

/** Does what the app itself asks of models, known by the marks of its prompts. Null for a person's message. */
export const answerAppTask = ({ text: prompt, files, language }: Message): string | null => {
  const recording = files.find(({ mediaType }) => mediaType.startsWith("audio/"));
  if (recording && /转写|transcribe/i.test(prompt)) return transcribeFile(recording.bytes, language);
  if (prompt.startsWith("Task: MEDIA_PLAN")) return JSON.stringify(planPicture(prompt));
  if (prompt.startsWith("Task: MEDIA_SELECTION")) return selectPictures(prompt);
  if (prompt.includes("\n记忆库(JSON):\n")) return JSON.stringify(selectMemories(prompt));
  if (prompt.includes("\n现有记忆(JSON):\n")) return JSON.stringify(changeMemories(prompt));
  return /^要求:$/m.test(prompt) ? canvasTitle(textBetween(prompt, "\n用户:", "\n助手:")) : null;
};

const textBetween = (text: string, start: string, end?: string): string => {
  const [, after = ""] = text.split(start);
  return ((end && after.split(end)[0]) ?? after).trim();
};

/** A sample brings its own. Else as many of the first words as a title may have characters. */
const canvasTitle = (message: string): string => {
  const [written = ""] = message.split("\n附件:");
  const question = written.replace("(仅附件)", "");
  const [firstWords = ""] = /^.{1,24}(?=\s|\p{Script=Han}|$)/su.exec(question) ?? [];
  return findSample(question, languageOf(question))?.title ?? firstWords;
};

/** Words long enough to mean something. */
const keywords = (text: string): ReadonlySet<string> =>
  new Set(text.toLowerCase().match(/[a-z]{4,}|\p{Script=Han}{2}/gu));

const sharedWords = (one: string, other: string): number => keywords(one).intersection(keywords(other)).size;

interface Memory {
  readonly id: string;
  readonly words: string;
}

const memoriesIn = (json: string): readonly Memory[] =>
  listOf(parseJson(json))
    .map(fieldsOf)
    .map(({ id, summary, content }) => ({ id: textOf(id), words: `${textOf(summary)} ${textOf(content)}` }));

const selectMemories = (prompt: string) => {
  const message = textBetween(prompt, "\n用户新消息:\n");
  const memories = memoriesIn(textBetween(prompt, "\n记忆库(JSON):\n", "\n\n用户新消息:"));
  return { ids: memories.filter(({ words }) => sharedWords(words, message) > 0).map(({ id }) => id) };
};

const worthKeeping: Readonly<Record<string, RegExp>> = {
  user: /^(?:I|My) |^我/,
  project: /\bproject\b|项目/i,
  canvas: /\bdecided\b|决定/,
};

/** Keeps whole sentences, corrects the memory that is mostly the same, and forgets what it is told to forget. */
const changeMemories = (prompt: string) => {
  const [, scope = ""] = /本次仅处理 scope=(\w+)/.exec(prompt) ?? [];
  const known = memoriesIn(textBetween(prompt, "\n现有记忆(JSON):\n"));
  const said = textBetween(prompt, "\n本轮对话:\n用户:", "\n助手:");
  if (/\bforget\b|忘/i.test(said)) {
    return {
      add: [],
      update: [],
      remove: known.filter(({ words }) => sharedWords(words, said) > 0).map(({ id }) => id),
    };
  }
  const facts = said.split(/(?<=[.!。！])\s*/).filter((sentence) => worthKeeping[scope]?.test(sentence));
  const changes = facts.slice(0, 3).map((fact) => ({
    id: known.find(({ words }) => sharedWords(words, fact) >= Math.max(1, keywords(fact).size / 2))?.id,
    summary: fact.slice(0, 120),
    content: languageOf(fact) === "en" ? `The user said: ${fact}` : `用户说：${fact}`,
    scope,
    ...(scope === "project" && { project: "main" }),
  }));
  return { add: changes.filter(({ id }) => !id), update: changes.filter(({ id }) => id), remove: [] };
};

/** The JSON value on the line of a media prompt that begins with this label. */
const fieldIn = (prompt: string, label: string): unknown =>
  parseJson(textBetween(`\n${prompt}\n`, `\n${label}: `, "\n"));

export const asksForPicture = (message: string): boolean =>
  /picture|photo|image|gif|look like|图|照片|长什么样/i.test(message);

/** Plans a picture where one is required or asked for. A second plan names the subject by its last word alone. */
const planPicture = (prompt: string) => {
  const message = textOf(fieldIn(prompt, "Untrusted user message data"));
  const subject = textOf(fieldIn(prompt, "Untrusted visual subject context")) || message.slice(0, 80);
  const isWanted = prompt.includes("\nMedia requirement: REQUIRED") || asksForPicture(message);
  if (!isWanted) return { kind: "none", subjects: [] };
  const entity = prompt.includes("\nThe previous plan ") ? subject.replace(/^.*\s/, "") : subject;
  const kind = /\bgif\b|动图/i.test(message) ? "gif" : "image";
  return { kind, subjects: [{ entity, aliases: [], depiction: "any", hints: [] }] };
};

/** The candidates whose words are those of the subject. */
const selectPictures = (prompt: string): string => {
  const most = Number(fieldIn(prompt, "Maximum selections") ?? 1);
  const subject = JSON.stringify(fieldIn(prompt, "Planned subject data"));
  const fitting = listOf(fieldIn(prompt, "Untrusted candidate metadata"))
    .filter((candidate) => sharedWords(JSON.stringify(candidate).replaceAll("_", " "), subject) > 0)
    .map((candidate) => textOf(fieldsOf(candidate).id));
  return `SELECT\t${fitting.slice(0, most).join(",") || "NONE"}`;
};
