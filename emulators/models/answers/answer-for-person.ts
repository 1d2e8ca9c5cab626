/*
 * Composes the Markdown reply that a person reads from the first source that has something: tool
 * results, attached files, a matching sample, or the list of samples on offer. Fixed phrases
 * follow the language of the message. The picture mark and the emulation note are added to
 * whichever was chosen, the note last, so a caller that clips the end loses the note first.
 */
import { pickLanguage } from "#engine/language/language-store.ts";
import type { Language } from "#engine/shared/language-choice.ts";
import { parseFields, textOf } from "../read-json.ts";
import { asksForPicture } from "./app-tasks.ts";
import type { Message } from "./message.ts";
import type { AttachedFile, Question } from "./question.ts";
import { findSample } from "./samples.ts";
import { turnsSinceQuestion } from "./tool-calls.ts";

/** What tools or files have brought, else a sample, else what samples there are. The last line says that it is emulated. */
export const answerForPerson = (question: Question, { text, files, language }: Message): string => {
  // Only outputs since the newest user message count, so results for an earlier question do not
  // hide the sample for this one.
  const results = turnsSinceQuestion(question).flatMap((turn) => (turn.role === "tool" ? turn.output : []));
  const answer =
    (results.length > 0 && toolReport(results, language)) ||
    (files.length > 0 && fileReport(files, language)) ||
    (findSample(text, language)?.text ?? contextReport(question, language));
  const withPicture = question.system.includes(pictureCue) && asksForPicture(text);
  return `${withPicture ? withPictureCue(answer) : answer}\n\n${emulatedNote(language)}`;
};

const emulatedNote = (language: Language): string =>
  pickLanguage(
    language,
    "*这是模拟的回答。想用真正的模型：先在环境变量里设置服务商的密钥（如 `OPENAI_API_KEY`）再运行 `npm start`，或在设置里添加自己的服务商。*",
    "*This answer is emulated. For a real model, run `npm start` with a vendor's key such as `OPENAI_API_KEY` in the environment, or add your own provider in the settings.*",
  );

/** The earlier questions and the memories show whoever tries the app that they reach the model. */
const contextReport = ({ turns, system }: Question, language: Language): string => {
  // The last user turn is the question being answered, so it is dropped; with a single question
  // the list is empty and its heading is left out.
  const earlier = turns.flatMap((turn) => (turn.role === "user" ? turn.text : [])).slice(0, -1);
  // Takes the unbroken run of "- " lines right below the heading and stops at the first other
  // line.
  const memories = /# 相关记忆.*\n((?:- .*\n?)+)/.exec(system)?.[1]?.trim();
  return [
    pickLanguage(
      language,
      "我听不懂问题，只有示例。可以向我要“表格”、“列表”、“代码”、“公式”、“链接”、“标题”、“长文”、“翠鸟”，或者“全部 Markdown 格式”。",
      "I do not understand questions, I only have samples. Ask me for “a table”, “a list”, “some code”, “some formulas”, “some links”, “some headings”, “a long text”, “a kingfisher”, or all of “Markdown”.",
    ),
    ...(earlier.length > 0 ? [pickLanguage(language, "之前的问题：", "Asked before:")] : []),
    ...earlier.map((text) => `> ${text.replaceAll("\n", " ").slice(0, 200)}`),
    ...(memories ? [pickLanguage(language, "相关记忆：", "From the memory:"), memories] : []),
  ].join("\n\n");
};

const toolReport = (results: readonly string[], language: Language): string =>
  [
    pickLanguage(language, "工具返回了：", "The tools returned:"),
    ...results.map((result) => {
      const { path, content } = parseFields(result);
      const shown = content ? `${textOf(path)}\n${textOf(content)}` : result;
      // Four backticks keep a three-backtick fence inside the result from closing the block. The
      // cut comes before the closing fence is added, so that fence is never lost.
      return `\`\`\`\`\n${shown.slice(0, 2_000)}\n\`\`\`\``;
    }),
  ].join("\n\n");

const fileReport = (files: readonly AttachedFile[], language: Language): string =>
  [
    pickLanguage(language, `收到 ${files.length} 个文件：\n`, `Files received: ${files.length}\n`),
    pickLanguage(language, "| 文件 | 类型 | 大小 | 像素 |", "| File | Type | Size | Pixels |"),
    "| --- | --- | --- | --- |",
    ...files.map(({ name, mediaType, bytes }) => {
      const type = mediaType.replace(/^.*\//, "").toUpperCase();
      return `| ${name.replaceAll("|", "\\|")} | ${type} | ${bytes.length} B | ${pixelsOf(bytes)} |`;
    }),
  ].join("\n");

/** Width and height of a PNG. */
const pixelsOf = (bytes: Uint8Array): string => {
  const view = new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength);
  // The height ends at byte 23 and getUint32 throws past the end, so the length is tested first.
  const isPng = bytes.length >= 24 && view.getUint32(0) === 0x89504e47;
  return isPng ? `${view.getUint32(16)} × ${view.getUint32(20)}` : "";
};

/** The app's instructions offer it to models, as the place of a picture behind the paragraph that introduces it. */
const pictureCue = "<!--mos-media:m1-->";

/**
 * Puts the mark below the first line that starts with a letter, which skips headings, lists,
 * tables and quotes. An answer with no such line stays as it is.
 */
const withPictureCue = (answer: string): string =>
  answer.replace(/^\p{L}.*$/mu, (paragraph) => `${paragraph}\n\n${pictureCue}`);
