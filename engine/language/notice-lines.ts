import type { Language } from "#engine/shared/language-choice.ts";
import { getLanguage } from "./language-store.ts";

/** Status lines that agents put into their answers, each on a line of its own. */
export const compactionNotices = {
  compacted: {
    "zh-CN": "上下文压缩完成。后续回复将使用压缩后的上下文。",
    en: "Context compacted. Subsequent replies will use the compacted context.",
  },
  compacting: { "zh-CN": "正在压缩上下文", en: "Compacting context" },
  reviewing: { "zh-CN": "正在审查代码", en: "Reviewing code" },
} as const satisfies Readonly<Record<string, Bilingual>>;

/** What stands in imported history for content that could not be shown. */
const historyPlaceholders: ReadonlyMap<string, string> = new Map([
  ["[历史附件/非文本输入未导入]", "[Historical attachment/non-text input not imported]"],
  ["[Codex 上下文已压缩，摘要不等于完整原文]", "[Codex context compacted; the summary is not the full original text]"],
  ["[历史轮次：无可显示的用户文本]", "[Historical turn: no displayable user text]"],
  ["[原 Codex session 正在执行，等待后续同步…]", "[Source Codex session is running; waiting for the next sync…]"],
  ["[本轮无可显示的 Codex 回复]", "[No displayable Codex response in this turn]"],
  ["[图片 / Image]", "[Image]"],
]);

/**
 * The text with its status and placeholder lines in the current language. While an answer streams, this runs over all of
 * it for every piece; so it goes on from the last complete line that it has seen, and copies nothing while no line needs
 * a translation.
 */
export const translateNoticeLines = (text: string): string => {
  const language = getLanguage();
  const seen = recent.find((lines) => lines.language === language && beginsWith(text, lines.source));
  let lines = seen ?? { language, source: "", translated: null, fence: "" };
  const complete = text.lastIndexOf("\n") + 1;
  if (complete > lines.source.length) {
    lines = withLinesOf(text.slice(0, complete), lines);
    recent = [lines, ...recent.filter((other) => other !== seen)].slice(0, 8);
  }
  const lastLine = text.slice(complete);
  const translatedLastLine = lines.fence ? lastLine : translateLine(lastLine, language);
  if (lines.translated === null && translatedLastLine === lastLine) return text;
  return (lines.translated ?? lines.source) + translatedLastLine;
};

export interface NoticePiece {
  readonly text: string;
  /** True for the line that tells that the context was compacted. */
  readonly notice: boolean;
}

/** The text line by line, each line break a piece of its own, so that the interface can set the notice apart. */
export const splitCompactionNotices = (text: string): readonly NoticePiece[] => {
  let fence = "";
  return text.split(/(\r?\n)/).map((piece) => {
    const notice = fence === "" && compactedForms.includes(piece.trim());
    fence = fenceAfter(fence, piece);
    return { text: piece, notice };
  });
};

/** The complete lines of a text in one language. */
interface TranslatedLines {
  readonly language: Language;
  readonly source: string;
  /** Null while it equals the source. */
  readonly translated: string | null;
  /** The marks that opened the code block in which the lines end; empty outside. */
  readonly fence: string;
}

/** One entry for each answer that streams at the same time, and a few to spare. */
let recent: readonly TranslatedLines[] = [];

/** `startsWith` compares letter by letter, which on a long answer takes five times as long. */
const beginsWith = (text: string, start: string): boolean => text.slice(0, start.length) === start;

const withLinesOf = (source: string, lines: TranslatedLines): TranslatedLines => {
  let { translated, fence } = lines;
  let start = lines.source.length;
  while (start < source.length) {
    const end = source.indexOf("\n", start);
    const line = source.slice(start, end);
    const shown = fence ? line : translateLine(line, lines.language);
    if (shown !== line) translated ??= source.slice(0, start);
    if (translated !== null) translated += `${shown}\n`;
    fence = fenceAfter(fence, line);
    start = end + 1;
  }
  return { ...lines, source, translated, fence };
};

const fencePattern = /^ {0,3}(`{3,}|~{3,})/;

const fenceAfter = (fence: string, line: string): string => {
  const marks = fencePattern.exec(line)?.[1];
  if (!marks) return fence;
  if (!fence) return marks;
  return marks.startsWith(fence) ? "" : fence;
};

const translateLine = (line: string, language: Language): string =>
  line.length > longestKnownLine ? line : (lineTranslations[language].get(line) ?? line);

type Bilingual = Readonly<Record<Language, string>>;

const formsOf = (notice: Bilingual): readonly string[] => [
  notice["zh-CN"],
  notice.en,
  `${notice["zh-CN"]} / ${notice.en}`,
];

const compactedForms = formsOf(compactionNotices.compacted);

const noticesIn = (language: Language): readonly (readonly [line: string, translation: string])[] =>
  Object.values(compactionNotices).flatMap((notice) =>
    formsOf(notice).map((form) => [form, notice[language]] as const),
  );

const lineTranslations: Readonly<Record<Language, ReadonlyMap<string, string>>> = {
  "zh-CN": new Map(noticesIn("zh-CN")),
  en: new Map([...noticesIn("en"), ...historyPlaceholders]),
};

const longestKnownLine = Math.max(...[...lineTranslations.en.keys()].map((line) => line.length));
