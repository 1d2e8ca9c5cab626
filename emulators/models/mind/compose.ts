import type { Asked } from "./asked.ts";
import { keywords, pick, sentencesOf, sharedKeywords } from "./language.ts";
import { openingOf, readLengthWish, shorten } from "./length.ts";
import { findTopic, generalPage, type Page } from "./library.ts";
import { readSubject, subjectOf } from "./subject.ts";

/** A text on whatever was asked: a subject that the library knows, a follow-up, or a way to think about the rest. */
export const compose = (asked: Asked, model: string, seed: number): string => {
  const { language, text } = asked;
  const { topic, words, isFollowUp } = matterOf(asked);
  const subject = readSubject(text, language);
  const values = { model, question: text, ...subject, topic: words, ...(isFollowUp ? angleOn(asked, seed) : {}) };
  const page = isFollowUp ? generalPage("follow-up", language) : (topic ?? generalPage(subject.wish, language));
  const wish = readLengthWish(`${text}\n${ownInstructions(asked.system)}`);
  const more = wish.size === "long" ? [generalPage("angles", language), generalPage("plan", language)] : [];
  const whole = [page, ...more].map((part) => fill(part.text, values)).join("\n\n");
  return withMediaCue(shorten(whole, wish), asked, isFollowUp ? null : topic);
};

/** What the newest message is about: its own subject, or that of the path above when it is a follow-up. */
export const matterOf = (asked: Asked): { topic: Page | null; words: string; isFollowUp: boolean } => {
  const { text, language, earlier } = asked;
  const topic = findTopic(text, language);
  if (topic || !isAboutEarlier(asked)) return { topic, words: subjectOf(text, language), isFollowUp: false };
  const above = earlier.map(({ question }) => findTopic(question, language)).findLast((page) => page) ?? null;
  return { topic: above, words: above?.title ?? subjectOf(earlier[0]?.question ?? "", language), isFollowUp: true };
};

/** A short message beneath others is about them, unless it names something that stands on its own. */
const isAboutEarlier = ({ earlier, text, language }: Asked): boolean => {
  const last = earlier.at(-1);
  if (!last) return false;
  const { wish } = readSubject(text, language);
  if (wish === "compare" || wish === "code" || wish === "write") return false;
  return keywords(text).size <= 6 || sharedKeywords(text, last.answer) > 2;
};

const fill = (text: string, values: Readonly<Record<string, string>>): string =>
  text.replace(/\{(\w+)\}/g, (placeholder, name: string) => {
    const value = values[name.toLowerCase()];
    if (value === undefined) return placeholder;
    return /^[A-Z]/.test(name) ? value.charAt(0).toUpperCase() + value.slice(1) : value;
  });

/** The point of the last answer that a follow-up means, and an angle on it that the path has not had yet. */
const angleOn = ({ earlier, text, language }: Asked, seed: number) => {
  const points = pointsOf(earlier.at(-1)?.answer ?? "");
  const closest = points.toSorted((one, other) => sharedKeywords(other, text) - sharedKeywords(one, text))[0] ?? "";
  const said = earlier.map(({ answer }) => answer).join("\n");
  const angles = generalPage("angles", language).text.split(/\n\n(?=## )/);
  const unsaid = angles.filter((angle) => !said.includes(angle));
  const fresh = unsaid.length > 0 ? unsaid : angles;
  return {
    point:
      points[ordinalIn(text)] ?? (sharedKeywords(closest, text) > 0 ? closest : (pick(points, text, seed) ?? text)),
    angle:
      fresh.find((angle) => sharedKeywords(angle.split("\n", 1)[0] ?? "", text) > 0) ?? pick(fresh, text, seed) ?? "",
  };
};

/** The list items of an answer, or its sentences when it has none. */
const pointsOf = (answer: string): readonly string[] => {
  const items = [...answer.matchAll(/^(?:[-*]|\d+\.) +(.+)$/gm)].map(([, item = ""]) => item);
  return items.length > 1 ? items : sentencesOf(answer.replace(/^(?:[#|><*_`].*|.*[:：])$/gm, "")).slice(0, 6);
};

const ordinals = [
  /\b(?:first|1st)\b|第一/i,
  /\b(?:second|2nd)\b|第二/i,
  /\b(?:third|3rd)\b|第三/i,
  /\b(?:fourth|4th)\b|第四/i,
];
const ordinalIn = (text: string): number => ordinals.findIndex((pattern) => pattern.test(text));

const mediaCue = "<!--mos-media:m1-->";
const pictureWords = /图|照片|动画|\b(?:image|picture|photo|gif|visual)s?\b/i;

/** Where the instructions offer a picture, and one helps, the cue for it stands after the paragraph that introduces it. */
const withMediaCue = (text: string, asked: Asked, topic: Page | null): string => {
  if (!asked.system.includes(mediaCue)) return text;
  if (!pictureWords.test(asked.text) && !topic?.picture.length) return text;
  const opening = openingOf(text);
  return `${opening}\n\n${mediaCue}${text.slice(opening.length)}`;
};

/** The instructions that people wrote or that were remembered of them, without those for pictures and repositories. */
const ownInstructions = (system: string): string =>
  system
    .split("\n\n")
    .filter((paragraph) => !paragraph.includes(mediaCue) && !paragraph.includes("codebase_"))
    .join("\n\n");
