import { commonsFileKey } from "../commons-files.ts";
import type { MediaSubject } from "../media-plan.ts";
import { mediaTagNames, tokenizeMediaText } from "../text/media-text.ts";
import type { MediaCandidate } from "./media-candidates.ts";

type Tokens = readonly string[];

interface ReadCandidate {
  readonly candidate: MediaCandidate;
  /** The words of its title, of its file's name and of each tag. The first say most. */
  readonly fields: readonly Tokens[];
  readonly words: Tokens;
}

const maxShown = 8;

/**
 * The candidates that name the subject best, with new ids in their order. Those that do not name it at all come last, as
 * they were found.
 */
export const rankMediaCandidates = (
  candidates: readonly MediaCandidate[],
  { entity, aliases, hints }: MediaSubject,
): readonly MediaCandidate[] => {
  const phrases = [entity, ...aliases].map(tokenizeMediaText).filter(isNotEmpty);
  if (phrases.length === 0) return [];
  const read = withoutRepeats(candidates).map(readCandidate);
  const weights = weighTokens(phrases.flat(), read);
  const hinted = [...new Set(hints.flatMap(tokenizeMediaText))];

  return read
    .map(({ candidate, fields, words }, place) => {
      const naming = Math.max(...phrases.map((phrase) => scorePhrase(phrase, { fields, words }, weights)));
      const hits = hinted.filter((hint) => isSimilarToAny(hint, words)).length;
      return { candidate, score: (naming > 0 ? naming : 1 / (place + 1)) + 0.01 * hits };
    })
    .toSorted((one, other) => other.score - one.score)
    .slice(0, maxShown)
    .map(({ candidate }, index) => ({ ...candidate, id: `c${index + 1}` }));
};

const isNotEmpty = (tokens: Tokens): boolean => tokens.length > 0;

const withoutRepeats = (candidates: readonly MediaCandidate[]): readonly MediaCandidate[] => {
  const byFile = new Map<string, MediaCandidate>();
  for (const candidate of candidates) {
    const key = commonsFileKey(candidate.fileTitle);
    if (key !== null && !byFile.has(key)) byFile.set(key, candidate);
  }
  return [...byFile.values()];
};

const readCandidate = (candidate: MediaCandidate): ReadCandidate => {
  const texts = [candidate.title, candidate.fileTitle.replace(/^File:/i, ""), ...mediaTagNames(candidate.result.tags)];
  const fields = texts.map(tokenizeMediaText).filter(isNotEmpty);
  return { candidate, fields, words: [...new Set(fields.flat())] };
};

/** A word that few candidates have tells more. */
const weighTokens = (tokens: Tokens, read: readonly ReadCandidate[]): ReadonlyMap<string, number> =>
  new Map(
    [...new Set(tokens)].map((token) => {
      const having = read.filter(({ words }) => isSimilarToAny(token, words)).length;
      return [token, 1 + Math.log((read.length + 1) / (having + 1))];
    }),
  );

/** How well a candidate names one of the subject's names; 0 for not at all. */
const scorePhrase = (
  phrase: Tokens,
  { fields, words }: Pick<ReadCandidate, "fields" | "words">,
  weights: ReadonlyMap<string, number>,
): number => {
  const weigh = (tokens: Tokens): number => tokens.reduce((sum, token) => sum + (weights.get(token) ?? 0), 0);
  const known = phrase.filter((token) => isSimilarToAny(token, words));
  if (known.length === 0) return 0;
  const match = Math.max(...fields.map((field, place) => matchField(phrase, field, place)));
  const completeness = known.length === phrase.length ? 100 : 0;
  return match + completeness + (50 * weigh(known)) / weigh(phrase) + weigh(known);
};

const matchField = (phrase: Tokens, field: Tokens, place: number): number => {
  const bonus = [30, 20][place] ?? 10;
  if (hasRun(field, phrase, isEqual)) return bonus + (field.length === phrase.length ? 400 : 300);
  if (hasRun(field, phrase, isSimilar)) return bonus + 250;
  return phrase.every((token) => field.includes(token)) ? bonus + 200 : 0;
};

type Comparison = (one: string, other: string) => boolean;

const hasRun = (tokens: Tokens, run: Tokens, isSame: Comparison): boolean =>
  tokens.some(
    (_, start) =>
      start + run.length <= tokens.length && run.every((token, index) => isSame(token, tokens[start + index] ?? "")),
  );

const isEqual: Comparison = (one, other) => one === other;

const isSimilarToAny = (token: string, others: Tokens): boolean => others.some((other) => isSimilar(token, other));

/** A plural or a slip of the pen makes no other word; in a very short one it does. */
const isSimilar: Comparison = (one, other) => {
  if (one === other) return true;
  const shorter = Math.min(one.length, other.length);
  const most = Math.max(one.length, other.length) / 4;
  return shorter > 2 && Math.abs(one.length - other.length) <= most && editDistance(one, other) <= most;
};

/** How many letters must be put in, taken out or changed. */
const editDistance = (one: string, other: string): number => {
  let row = Array.from({ length: other.length + 1 }, (_, index) => index);
  for (let line = 1; line <= one.length; line += 1) {
    const next = [line];
    for (let column = 1; column <= other.length; column += 1) {
      const changed = (row[column - 1] ?? 0) + (one[line - 1] === other[column - 1] ? 0 : 1);
      next.push(Math.min(changed, (row[column] ?? 0) + 1, (next[column - 1] ?? 0) + 1));
    }
    row = next;
  }
  return row.at(-1) ?? 0;
};
