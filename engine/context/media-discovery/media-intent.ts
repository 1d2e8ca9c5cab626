/*
 * Judges from the wording of a message whether an answer should carry a picture, and turns that
 * verdict into instructions for the answering model. The message is cut short and split into
 * clauses, each clause is judged on its own against the patterns, and the clause verdicts are
 * folded into one intent. The yes-or-no checks and the choice of prompt text all start from that
 * intent, so a change to the clause rules reaches each of them.
 */
import { responseMediaCue } from "./media-cue.ts";
import {
  localDiagramPatterns,
  pictureWordPattern,
  realImagePatterns,
  textDiagramRefusalPatterns,
  textDiagramRequestPatterns,
  visualRefusalPatterns,
  visualRequestPatternsEn,
  visualRequestPatternsZh,
} from "./media-intent-patterns.ts";
import { containsSensitiveText } from "./text/sensitive-text.ts";

/** Whether an answer is to have a picture: the user wants one, the model may decide, or there must be none. */
export type MediaIntent = "required" | "allowed" | "disabled";

/** What a message says of pictures. Of two wishes that contradict each other the later one counts. */
export const classifyMediaIntent = (message: string): MediaIntent => {
  const clauses = message.slice(0, consideredLength).split(clauseBreak).map(classifyClause);
  // Neutral and "local" clauses are passed over, so a remark after the wish does not cancel it:
  // forbidden, required, none gives "required".
  const wish = clauses.findLast((clause) => clause === "required" || clause === "forbidden");
  if (wish) return wish === "required" ? "required" : "disabled";
  // A clause about a diagram made in the text counts only when no clause asks for or refuses a
  // picture; then one such clause is enough to disable them.
  return clauses.includes("local") ? "disabled" : "allowed";
};

/** Whether pictures are to be looked for, be it that the model has marked a place for one or that the user wants one. */
export const wantsMedia = (message: string, isMarked: boolean): boolean => {
  const intent = classifyMediaIntent(message);
  // The model's mark cannot overrule a refusal, and a user's explicit wish needs no mark.
  return intent === "required" || (isMarked && intent === "allowed");
};

/**
 * A wish alone is not enough: with sensitive text in the considered part this is false, although
 * classifyMediaIntent still says "required".
 */
export const isMediaRequired = (message: string): boolean =>
  classifyMediaIntent(message) === "required" && !containsSensitiveText(message.slice(0, consideredLength));

/** What the model that answers is told of pictures; null for nothing. */
export const mediaPromptInstructions = (message: string): string | null => {
  const intent = classifyMediaIntent(message);
  if (intent === "disabled" || containsSensitiveText(message)) return null;
  return intent === "required" ? requiredMediaInstructions : optionalMediaInstructions;
};

/**
 * In UTF-16 units. A wish that stands wholly after this point has no effect on the intent.
 */
const consideredLength = 2_000;

/**
 * The groups must stay non-capturing, since split would put captured text among the clauses. "and"
 * and 也 divide only before a refusal or a new instruction, so "cats and dogs" stays whole while
 * "cats and show dogs" is cut; the lookahead leaves "show" in the second clause. 但是 stands before
 * 但, or its second character would be left behind.
 */
const clauseBreak =
  /[。！？!?，,；;\r\n]+|但是|但|不过|而要|而是|然而|也(?=不|请勿)|\b(?:but|instead)\b|\band(?=\s+(?:do\s+not|don['’]t|show|include|use|add|no)\b)/i;

type ClauseWish = "required" | "forbidden" | "local" | "none";

const classifyClause = (clause: string): ClauseWish => {
  const says = (patterns: readonly RegExp[]): boolean => patterns.some((pattern) => pattern.test(clause.trim()));
  const declinesTextDiagram = says(textDiagramRefusalPatterns);
  const declinesVisual = says(visualRefusalPatterns);
  // "No ASCII diagram" is said of the diagram, and not of pictures.
  const isAboutDiagram = declinesTextDiagram && !pictureWordPattern.test(clause);
  // Refusals are tested before requests, because a clause that refuses pictures may also contain
  // the words of a request.
  if (declinesVisual && !isAboutDiagram) return "forbidden";
  if (!declinesTextDiagram && says(textDiagramRequestPatterns)) return "local";
  if (says(localDiagramPatterns) && !says(realImagePatterns)) return "local";
  // A refusal that gets this far concerns only the text diagram, so it yields "none" and leaves
  // the wishes of other clauses in force.
  return !declinesVisual && says(visualRequestPatterns) ? "required" : "none";
};

const visualRequestPatterns: readonly RegExp[] = [...visualRequestPatternsZh, ...visualRequestPatternsEn];

/**
 * Shared by both instruction texts. The second rule has no full stop because each text ends the
 * sentence in its own way.
 */
const cueRules = [
  "Never place it before the explanatory paragraph, directly after a heading, inside a list, table, blockquote, code block or math block, and never defer it to the end after the relevant paragraph has already appeared.",
  "Do not write Markdown or HTML image syntax, direct image URLs or invented image sources",
] as const;

const requiredMediaInstructions = [
  "The user requested a real sourced visual.",
  "Do not substitute ASCII art, Unicode box drawings, Mermaid, emoji, or a text or symbol diagram for it.",
  "Give a concise complementary text explanation and name the visual subject explicitly.",
  "Use canonical domain terminology instead of literal or colloquial labels, so that the visual subject is unambiguous.",
  `Immediately after the first complete prose paragraph that introduces and explains the main visual subject, output ${responseMediaCue} exactly once on its own line, unindented.`,
  cueRules[0],
  `${cueRules[1]}, and do not claim that an image is already attached.`,
  "Do not announce, promise or narrate the background image search, because the interface reports that state separately.",
].join(" ");

/**
 * Unlike the required text, this one leaves it to the model whether to output the cue at all.
 */
const optionalMediaInstructions = [
  "Decide independently whether one real sourced image or GIF would materially improve understanding rather than merely decorate or repeat the answer.",
  `If it would help, use precise canonical terminology for the visual subject and output ${responseMediaCue} exactly once; otherwise do not output it.`,
  "Place it on its own unindented line immediately after the first complete prose paragraph that introduces and explains the subject that the visual should clarify.",
  cueRules[0],
  `${cueRules[1]}.`,
  "Do not announce, promise or narrate the background image search, because the application may attach a verified sourced visual separately.",
].join(" ");
