/*
 * Composes a few lines of thinking in the language of the question. The answer has to be written
 * first, because its second-level headings are read back to announce the order of telling. A line
 * that doesn't apply is false and drops out before joining. An exact answer outranks a page that
 * was found.
 */
import type { Asked } from "./asked.ts";
import { matterOf } from "./compose.ts";

/** What there is to think before an answer: the subject, what is at hand, and the order to tell it in. */
export const thoughts = (asked: Asked, written: string, isExact: boolean): string => {
  const { language, earlier, files } = asked;
  const say = (zh: string, en: string): string => (language === "zh" ? zh : en);
  const { page, words } = matterOf(asked);
  const headings = [...written.matchAll(/^## (.+)$/gm)].map(([, heading]) => `“${heading}”`);
  // Keeps a long question from filling the first line.
  const subject = words.slice(0, 80);
  return [
    say(`问的是“${subject}”。`, `This is about “${subject}”.`),
    earlier.length > 0 &&
      say(
        `上面已有 ${earlier.length} 轮，先看是不是接着说。`,
        `Turns above: ${earlier.length}. Does it go on from them?`,
      ),
    files.length > 0 && say(`先看 ${files.length} 个附件。`, `Attached files: ${files.length}. Look at them first.`),
    isExact
      ? say("这有确定的答案。", "This has one right answer.")
      : page
        ? say("这个题目我有一篇现成的文章。", "I have a text on that.")
        : say("没有现成的文章，不要编。", "I have no text on that, so I must not make one up."),
    headings.length > 0
      ? say(`先说结论，再讲${headings.join("、")}。`, `The point first, then ${headings.join(", ")}.`)
      : say("短一点，直接说。", "Keep it short."),
  ]
    .filter(Boolean)
    .join("\n");
};
