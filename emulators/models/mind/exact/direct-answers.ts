import type { Asked } from "../asked.ts";
import type { Language } from "../language.ts";
import { calculation } from "./arithmetic.ts";
import { solvedEquation } from "./equations.ts";
import { knownFact } from "./facts.ts";
import { conversion } from "./units.ts";

/** Requests with one right answer: a given text, a sum, a fact. Null for all others. */
export const directAnswer = ({ whole, text, language }: Asked): string | null =>
  givenText(whole) ??
  countedNumbers(text) ??
  calculation(text) ??
  solvedEquation(text, language) ??
  conversion(text, language) ??
  time(text, language) ??
  knownFact(text, language);

const givenText = (text: string): string | null =>
  (/^(?:echo|repeat after me|say exactly|reply exactly|repeat exactly)[:：]?\s+([\s\S]+)$/i.exec(text) ??
    /^(?:原样输出|原样回复|只回复)[:：]\s*([\s\S]+)$/.exec(text) ??
    /^(?:reply|answer|respond) with (?:only |just )?["“](.+?)["”]\.?$/i.exec(text))?.[1] ?? null;

/** "Count to 3000" gives an answer of any length that shows at once whether something is missing. */
const countedNumbers = (text: string): string | null => {
  const last = Number(
    /^(?:please )?count (?:up )?to (\d{1,6})\b|^(?:请)?(?:从\s*1\s*)?数到\s*(\d{1,6})/i
      .exec(text)
      ?.slice(1)
      .find(Boolean),
  );
  return last > 0 ? Array.from({ length: last }, (_, index) => index + 1).join(" ") : null;
};

/** What the clock of this machine says. */
const time = (text: string, language: Language): string | null => {
  const [clock, date] = [
    /^(?:what(?:'s| is) the time|what time is it)|^现在(?:是)?几点/i.test(text),
    /^what(?:'s| is) (?:the date|today's date)|^what day is (?:it|today)|^今天(?:是)?(?:几号|星期几|周几)/i.test(text),
  ];
  if (!clock && !date) return null;
  const form = clock ? ({ timeStyle: "short" } as const) : ({ dateStyle: "full" } as const);
  return new Intl.DateTimeFormat(language, form).format(new Date());
};
