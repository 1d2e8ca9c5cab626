import type { Asked } from "./asked.ts";
import { readTranslation, translate } from "./exact/phrases.ts";
import { quoteTextsAbove } from "./files.ts";
import { followUp, pageAbove } from "./follow-up.ts";
import { pick } from "./language.ts";
import { openingOf, readShape, reshape } from "./length.ts";
import { findPage, isSubject, type Page, pageNamed, subjects, textFor } from "./library.ts";
import { oneProgram } from "./programs.ts";
import { readSubject, subjectOf } from "./subject.ts";

/** A text on whatever was asked: what the library knows, what becomes of the answer above, or an honest way on. */
export const compose = (asked: Asked, model: string, seed: number): string => {
  const { language, text, system } = asked;
  const reworked = followUp(asked);
  if (reworked) return reworked;
  const translation = readTranslation(text);
  if (translation)
    return translate(translation) ?? fill(pageNamed("general/translation", language), asked, model, seed);
  const page = findPage(text, language);
  const quoted = page ? null : quoteTextsAbove(asked);
  if (quoted) return quoted;
  const shape = readShape(`${text}\n${ownInstructions(system)}`);
  const written = fill(page ?? pageForUnknown(asked), asked, model, seed);
  const whole = shape.size === "long" ? withFollowingPages(written, page, asked) : oneProgram(written, text);
  return withMediaCue(page && !isSubject(page.name) ? whole : reshape(whole, shape, language), asked, page);
};

/** What the newest message is about, in a few words: its own subject, or that of the path above. */
export const matterOf = (asked: Asked): { readonly page: Page | null; readonly words: string } => {
  const { text, language } = asked;
  const page = findPage(text, language) ?? (followUp(asked) ? pageAbove(asked) : null);
  return { page, words: page?.title ?? subjectOf(text, language) };
};

/** Frames for plans and decisions work without facts. For everything else, what is not known is said to be so. */
const pageForUnknown = (asked: Asked): Page => pageNamed(unknownPage(asked), asked.language);

const unknownPage = ({ text, language, earlier, system, searches }: Asked): string => {
  if (system.includes(mediaCue) && pictureWords.test(text)) return "general/picture";
  if (otherScripts.test(text)) return "talk/foreign";
  if (nonsense.test(text)) return "talk/nonsense";
  const { wish } = readSubject(text, language);
  if (wish !== "know") return `general/${wish}`;
  if (searches) return "general/searched";
  return earlier.some(({ answer }) => answer.includes(keyHint)) ? "general/unknown-again" : "general/unknown";
};

/** Stands in the longer of the two pages for unknown subjects. */
const keyHint = "_API_KEY";

const nonsense = /^[^\p{L}\d]*$|^\S*[bcdfghjklmnpqrstvwxz]{6,}\S*$/iu;
const otherScripts = /(?:(?![\p{Script=Latin}\p{Script=Han}])\p{L}\P{L}*){3}/u;

const fill = (page: Page, { text, language, earlier }: Asked, model: string, seed: number): string => {
  const said = earlier.map(({ answer }) => answer).join("\n");
  const known = subjects(language).map(({ title }) => title);
  const values: Readonly<Record<string, string>> = {
    model,
    ...readSubject(text, language),
    question: text,
    known1: pick(known, text, seed) ?? "",
    known2: pick(known.toReversed(), `${text}?`, seed) ?? "",
  };
  return (textFor(page, text, said) ?? page.texts[0]).replace(/\{(\w+)\}/g, (placeholder, name: string) => {
    const value = values[name.toLowerCase()];
    if (value === undefined) return placeholder;
    const short = inLine(value);
    return /^[A-Z]/.test(name) ? short.charAt(0).toUpperCase() + short.slice(1) : short;
  });
};

/** Someone's words inside a sentence, a table or a string of a program: one line, and without a meaning in Markdown. */
const inLine = (words: string): string => {
  const line = words.replace(/[|*_`"\\<>#\s]+/g, " ").trim();
  return [...line].length > 80 ? `${[...line].slice(0, 80).join("")}…` : line;
};

/** The pages that follow each other make one long text. Without a known subject it is the longest that there is. */
const withFollowingPages = (written: string, page: Page | null, { language }: Asked): string => {
  const first = page && isSubject(page.name) ? page : null;
  const parts = [first ? written : pageNamed("general/long", language).texts[0]];
  const told = new Set(first ? [first.name] : []);
  for (let next = first ? first.next : "ferry/ferry"; next && !told.has(next); ) {
    const following = pageNamed(next, language);
    parts.push(`# ${following.title}\n\n${following.texts[0]}`);
    told.add(next);
    next = following.next;
  }
  return parts.map((part) => oneProgram(part, "")).join("\n\n");
};

const mediaCue = "<!--mos-media:m1-->";
const pictureWords = /图|照片|动画|\b(?:image|picture|photo|gif|visual)s?\b/i;

/** Where the instructions offer a picture, and one helps, the cue for it stands after the paragraph that introduces it. */
const withMediaCue = (text: string, asked: Asked, page: Page | null): string => {
  if (!asked.system.includes(mediaCue)) return text;
  if (!pictureWords.test(asked.text) && !page?.picture.length) return text;
  const opening = openingOf(text);
  return `${opening}\n\n${mediaCue}${text.slice(opening.length)}`;
};

/** The instructions that people wrote or that were remembered of them, without those for pictures and repositories. */
const ownInstructions = (system: string): string =>
  system
    .replace(searchResults, "")
    .split("\n\n")
    .filter((paragraph) => !paragraph.includes(mediaCue) && !paragraph.includes("codebase_"))
    .join("\n\n");

/** What a search found stands before the instructions, with its sources as a numbered list. */
const searchResults = /^以下是联网检索助手[\s\S]*?\n检索来源：(?:\n\d+\. .*)*/;
