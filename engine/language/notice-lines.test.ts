/*
 * Checks that agents' status lines are translated only as whole lines outside code blocks. The
 * translator keeps its progress between calls, so one test feeds it growing texts in turn and
 * compares each result with that of an unseen text. The language is shared state and is put back
 * after each test.
 */
import { afterEach, expect, test } from "vitest";
import { setLanguage } from "./language-store.ts";
import { splitCompactionNotices, translateNoticeLines } from "./notice-lines.ts";

afterEach(() => setLanguage("zh-CN"));

/**
 * Four backticks open the block, so the three inside do not close it and both lines around them
 * stay Chinese. Only the last line is outside again.
 */
const answer = `正在压缩上下文 / Compacting context
说正在压缩上下文的一句话
\`\`\`\`md
正在审查代码
\`\`\`
正在审查代码
\`\`\`\`
[图片 / Image]
正在审查代码`;

const inEnglish = `Compacting context
说正在压缩上下文的一句话
\`\`\`\`md
正在审查代码
\`\`\`
正在审查代码
\`\`\`\`
[Image]
Reviewing code`;

const inChinese = answer.replace(" / Compacting context", "");

test("translates whole lines outside code blocks", () => {
  expect(translateNoticeLines(answer)).toBe(inChinese);
  setLanguage("en");
  expect(translateNoticeLines(answer)).toBe(inEnglish);
  expect(translateNoticeLines("~~~\n```\n正在审查代码")).toBe("~~~\n```\n正在审查代码");
});

test("answers that stream side by side come out like whole ones, also when the language changes on the way", () => {
  const other = `${answer.slice(0, 60)}\n~~~\n正在审查代码\n~~~\n正在审查代码\n`;
  for (let length = 0; length <= other.length; length += 1) {
    // Lengths 0 to 3 are read in English, 4 to 6 in Chinese, 7 in English again, so progress kept
    // for one language must not serve the other.
    setLanguage(length % 7 < 4 ? "en" : "zh-CN");
    for (const text of [answer, other]) {
      const shown = translateNoticeLines(text.slice(0, length));
      // A first line of its own makes a text that has not been seen, so nothing is known of it.
      const marked = translateNoticeLines(`${length}${text === other}\n${text.slice(0, length)}`);
      expect(shown).toBe(marked.slice(marked.indexOf("\n") + 1));
    }
  }
});

test("sets only the notice of a finished compaction apart", () => {
  const notice = "上下文压缩完成。后续回复将使用压缩后的上下文。";
  const text = `前文\r\n  ${notice}\n\`\`\`\n${notice}\n\`\`\`\n正在压缩上下文`;
  const pieces = splitCompactionNotices(text);
  expect(pieces.map((piece) => piece.text).join("")).toBe(text);
  expect(pieces.filter((piece) => piece.notice)).toEqual([{ text: `  ${notice}`, notice: true }]);
});
