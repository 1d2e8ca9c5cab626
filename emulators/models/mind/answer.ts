import { type Asked, readAsked } from "./asked.ts";
import { describeFindings, nextToolCalls } from "./codebase.ts";
import { compose, matterOf } from "./compose.ts";
import { directAnswer } from "./direct-answers.ts";
import { describeFiles } from "./files.ts";
import { summary } from "./gist.ts";
import { tokenCount } from "./language.ts";
import { findTopic } from "./library.ts";
import type { Answer, Question, WebSearch } from "./question.ts";
import { subjectOf } from "./subject.ts";
import { dictationAnswer } from "./tasks/dictation.ts";
import { mediaAnswer } from "./tasks/media.ts";
import { memoryAnswer } from "./tasks/memory.ts";
import { canvasTitle } from "./tasks/title.ts";

/**
 * The mind behind all emulated models. It knows a small library by heart, can order thoughts about the rest, and does
 * the small jobs that the app gives to models. The same question and seed always get the same answer.
 */
export const answer = (question: Question, seed = 0): Answer => {
  const asked = readAsked(question);
  const { text: prompt } = asked;
  const task =
    mediaAnswer(prompt) ?? canvasTitle(prompt) ?? memoryAnswer(prompt) ?? dictationAnswer(asked) ?? directAnswer(asked);
  const toolCalls = task === null ? nextToolCalls(question, asked) : [];
  const isDone = toolCalls.length === 0;
  const search = isDone && question.webSearch ? searchWeb(asked) : null;
  const written = isDone ? (task ?? writeText(question, asked, search, seed)) : "";
  const text = cutToTokens(written, question.maxOutputTokens);
  const thinking = question.thinking ? thoughts(asked, written) : "";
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

const writeText = (question: Question, asked: Asked, search: WebSearch | null, seed: number): string => {
  const known = describeFindings(question, asked) ?? summary(asked);
  if (known) return known;
  const files = describeFiles(asked);
  if (files && !findTopic(asked.text, asked.language)) return files;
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

/** What a search brings here: where to read on about a known subject, else pages that search for the words themselves. */
const searchWeb = (asked: Asked): WebSearch => {
  const { language } = asked;
  const { topic, words: query } = matterOf(asked);
  const known = topic?.read ?? [];
  const encyclopedia = new URL(`https://${language}.wikipedia.org/w/index.php`);
  encyclopedia.searchParams.set("search", query);
  const library = new URL("https://openlibrary.org/search");
  library.searchParams.set("q", query);
  const sources = [
    { title: language === "zh" ? `维基百科：${query}` : `Wikipedia on “${query}”`, url: encyclopedia.href },
    { title: language === "zh" ? `Open Library：${query}` : `Books on “${query}”`, url: library.href },
  ];
  return { query, sources: known.length > 0 ? known : sources };
};

/** What a model would think before it writes: the wish, the plan, and what to avoid. */
const thoughts = ({ text, language, earlier, files }: Asked, written: string): string => {
  const headings = [...written.matchAll(/^## (.+)$/gm)].map(([, heading = ""]) => heading);
  const subject = subjectOf(text, language).slice(0, 80);
  return language === "zh"
    ? [
        `问题的核心是“${subject}”。`,
        ...(earlier.length > 0 ? [`前面已经有 ${earlier.length} 轮，不必重复，只接着说。`] : []),
        ...(files.length > 0 ? [`先看 ${files.length} 个附件。`] : []),
        "读的人接下来要做什么？答案应该让那一步更容易。",
        headings.length > 0
          ? `先给结论，再讲${headings.map((heading) => `“${heading}”`).join("、")}。`
          : "短一点，直接给结论。",
        "能用例子就不用形容词；不确定的，就说不确定。",
      ].join("\n")
    : [
        `The heart of it is “${subject}”.`,
        ...(earlier.length > 0 ? [`Turns above: ${earlier.length}. Go on from them and repeat nothing.`] : []),
        ...(files.length > 0 ? [`Attached files: ${files.length}. Look at them first.`] : []),
        "What will the reader do next? The answer should make that step easier.",
        headings.length > 0
          ? `Give the conclusion first, then ${headings.map((heading) => `“${heading}”`).join(", ")}.`
          : "Keep it short and come straight to the point.",
        "Prefer an example to an adjective, and say so where something is uncertain.",
      ].join("\n");
};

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
