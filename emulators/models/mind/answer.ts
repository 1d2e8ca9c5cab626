import { type Asked, readAsked } from "./asked.ts";
import { describeFindings, nextToolCalls } from "./codebase.ts";
import { compose } from "./compose.ts";
import { directAnswer } from "./exact/direct-answers.ts";
import { describeFiles } from "./files.ts";
import { summary } from "./gist.ts";
import { tokenCount } from "./language.ts";
import { openingOf } from "./length.ts";
import { findPage } from "./library.ts";
import type { Answer, Question, WebSearch } from "./question.ts";
import { recall } from "./recall.ts";
import { dictationAnswer } from "./tasks/dictation.ts";
import { mediaAnswer } from "./tasks/media.ts";
import { memoryAnswer } from "./tasks/memory.ts";
import { canvasTitle } from "./tasks/title.ts";
import { thoughts } from "./thoughts.ts";
import { searchWeb } from "./web-search.ts";

/**
 * The mind behind all emulated models. It knows a small library by heart, can order thoughts about the rest, and does
 * the small jobs that the app gives to models. The same question and seed always get the same answer.
 */
export const answer = (question: Question, seed = 0): Answer => {
  const asked = readAsked(question);
  const { whole: prompt } = asked;
  const task =
    mediaAnswer(prompt) ?? canvasTitle(prompt) ?? memoryAnswer(prompt) ?? dictationAnswer(asked) ?? directAnswer(asked);
  const toolCalls = task === null && needsTools(asked) ? nextToolCalls(question, asked) : [];
  const isDone = toolCalls.length === 0;
  const search = isDone && question.webSearch ? searchWeb(asked) : null;
  const written = isDone ? (task ?? withinTokens(writeText(question, asked, search, seed), question)) : "";
  const text = cutToTokens(written, question.maxOutputTokens);
  const thinking = question.thinking ? thoughts(asked, written, task !== null) : "";
  const calls = toolCalls.map((call) => JSON.stringify(call.input)).join("");
  return {
    thinking,
    search,
    text,
    toolCalls,
    finish: isDone ? (text.length < written.length ? "length" : "stop") : "tool-calls",
    usage: {
      input: inputTokens(question),
      output: tokenCount(thinking + text + calls),
      thinking: tokenCount(thinking),
    },
  };
};

/** What is known by heart needs no look into a repository, unless the question is about one. */
const needsTools = ({ text, language }: Asked): boolean =>
  !findPage(text, language) || /`|\w_\w|\b(?:code|repo\w*|files?|project|here)\b|代码|仓库|文件|项目|这里/i.test(text);

/** A small allowance is a wish to be brief, and a brief answer is better than half of a long one. */
const withinTokens = (text: string, { maxOutputTokens: most }: Question): string =>
  most === null || tokenCount(text) <= most ? text : openingOf(text);

const writeText = (question: Question, asked: Asked, search: WebSearch | null, seed: number): string => {
  const known = describeFindings(question, asked) ?? summary(asked) ?? recall(asked);
  if (known) return known;
  const files = describeFiles(asked);
  if (files && !findPage(asked.text, asked.language)) return files;
  const parts = [...(files ? [files] : []), compose(asked, question.model, seed)];
  const remembered = rememberedIn(asked.system);
  const zh = asked.language === "zh";
  if (remembered) parts.push(zh ? `*记得你说过：${remembered}*` : `*I kept in mind: ${remembered}*`);
  if (search) parts.push(zh ? "*下面的来源可以用来核对。*" : "*The sources below are good places to check this.*");
  return parts.join("\n\n");
};

/** The first entry of the memory block that the app puts into its instructions. */
const rememberedIn = (system: string): string | undefined =>
  /# 相关记忆[^\n]*\n- ([^\n]+)/.exec(system)?.[1]?.replace(/[*.。]+$/, "");

const cutToTokens = (text: string, most: number | null): string => {
  if (most === null || tokenCount(text) <= most) return text;
  const characters = [...text];
  let kept = characters.length;
  while (kept > 0 && tokenCount(characters.slice(0, kept).join("")) > most) kept = Math.floor(kept * 0.9);
  return characters.slice(0, kept).join("");
};

const tokensPerFile = 1_000;

const inputTokens = ({ system, turns, tools }: Question): number =>
  turns.reduce(
    (sum, turn) => {
      const text = turn.role === "tool" ? turn.output : turn.text;
      return sum + tokenCount(text) + (turn.role === "user" ? turn.files.length * tokensPerFile : 0);
    },
    tokenCount(system) + tokenCount(JSON.stringify(tools)),
  );
