/*
 * Turns an answer of the Responses API into text, reasoning, usage and sources, from a stream of
 * events or from one whole result. The stream parser gathers pieces in two held texts and releases
 * them once a completed web search has been seen. Its closing event goes through
 * `parseResponsesResult`, whose texts may then extend the streamed ones. Both ways find searches
 * and citations with the same helpers, which look into nested members, so an event and a whole
 * result need no separate handling.
 */
import type { SourceLink, TokenUsage } from "#engine/shared/event-hub.ts";
import type { Failure } from "#engine/shared/failures.ts";
import { isPlainObject, type PlainObject } from "#engine/shared/plain-data.ts";
import { cutFor } from "../cut-answers.ts";
import { contentText } from "../message-text.ts";
import { type Citation, sourceLinks } from "../source-links.ts";
import { ArkResponsesIncompleteError, ArkResponsesStreamEndedError } from "./ark-errors.ts";
import { createEventReader, type StreamParser } from "./event-stream.ts";

export interface ArkResponsesOutcome {
  /**
   * The whole text, including what was held back and never reached the listeners. The same goes
   * for `reasoningText`.
   */
  readonly text: string;
  readonly reasoningText: string;
  readonly usage: TokenUsage | undefined;
  readonly sources: readonly SourceLink[];
  /** Whether a web search was completed. */
  readonly usedWebSearch: boolean;
  /** Why the answer lacks its end, if it does. */
  readonly cut?: Failure | undefined;
}

/** Reads a stream of the Responses API. Nothing is passed on before a web search has been completed. */
export const createResponsesStreamParser = (
  onText: (text: string) => void,
  onReasoning: (text: string) => void,
): StreamParser<ArkResponsesOutcome> => {
  const text = createHeldText(onText);
  const reasoning = createHeldText(onReasoning);
  const citations: Citation[] = [];
  let usage: TokenUsage | undefined;
  let usedWebSearch = false;
  let isCompleted = false;
  let cut: Failure | undefined;

  const events = createEventReader((event) => {
    // The end marker arrives as a string and is dropped here, so it does not count as the
    // completion that `finish` asks for.
    if (!isPlainObject(event)) return;
    if (event.error || failures.has(event.type)) throw new ArkResponsesIncompleteError();
    // This is never set back: a search that fails later does not stop an answer that already rests
    // on a completed one.
    if (webSearchCallState(event).completed) usedWebSearch = true;
    collectSources(citations, event);
    switch (event.type) {
      case "response.output_text.delta":
        text.add(contentText(event.delta));
        break;
      case "response.output_text.done":
        text.complete(contentText(event.text));
        break;
      case "response.reasoning_summary_text.delta":
        reasoning.add(contentText(event.delta));
        break;
      case "response.reasoning_summary_text.done":
        reasoning.complete(contentText(event.text));
        break;
      case "response.completed": {
        // This throws when the response is absent or not complete, so `isCompleted` is set only
        // after a result has been read.
        const result = parseResponsesResult(event.response);
        isCompleted = true;
        usage = result.usage;
        reasoning.complete(result.reasoningText);
        // A result without text gives an empty string here. That does not begin with the streamed
        // text, so the streamed text stays.
        text.complete(result.text);
        break;
      }
      case "response.incomplete":
        // An answer that was cut short is kept only if a search was completed and `cutFor` knows
        // the reason. Otherwise `cut` stays undefined and the event counts as a failure.
        cut = usedWebSearch ? cutFor(incompleteReason(event.response)) : undefined;
        if (!cut) throw new ArkResponsesIncompleteError();
    }
    // Reached after each event that did not throw. The event that reports the search therefore
    // also releases everything held until then, and later pieces go out with their own event.
    if (!usedWebSearch) return;
    reasoning.release();
    text.release();
  });

  return {
    push: events.push,
    finish: () => {
      // The last line may lack a line break and be the closing event itself, so it has to be read
      // before the check for completion.
      events.finish();
      if (!isCompleted && !cut) throw new ArkResponsesStreamEndedError();
      return {
        text: text.whole(),
        reasoningText: reasoning.whole(),
        usage,
        sources: sourceLinks(citations),
        usedWebSearch,
        ...(cut && { cut }),
      };
    },
  };
};

const failures: ReadonlySet<unknown> = new Set(["error", "response.failed"]);

const incompleteReason = (response: unknown): unknown => {
  const details = isPlainObject(response) && response.incomplete_details;
  return isPlainObject(details) ? details.reason : undefined;
};

/** A growing text that is passed on when it is released. A piece costs the same, however long the text has become. */
const createHeldText = (pass: (text: string) => void) => {
  // `passed` followed by `held` is the whole text so far. Each method keeps to that, and `passed`
  // only grows, because a listener cannot take text back.
  let passed = "";
  let held = "";
  return {
    add: (piece: string): void => {
      held += piece;
    },
    /** The vendor's own word on the whole text counts unless it contradicts what came before. */
    complete: (whole: string): void => {
      // With "Tides " passed and nothing held, "Tides rise" leaves "rise" to be released, while
      // "Waves rise" is ignored.
      if (whole.startsWith(passed + held)) held = whole.slice(passed.length);
    },
    release: (): void => {
      if (!held) return;
      // The piece is moved to `passed` before the listener is called, so a listener that throws
      // does not leave it to be released twice.
      const piece = held;
      passed += piece;
      held = "";
      pass(piece);
    },
    whole: (): string => passed + held,
  };
};

/** Reads an answer of the Responses API that is there as a whole. */
export const parseResponsesResult = (value: unknown): ArkResponsesOutcome => {
  if (!isPlainObject(value) || !isComplete(value)) throw new ArkResponsesIncompleteError();
  const search = webSearchCallState(value);
  // A failed search is outweighed by a completed one. A result with no search at all is no failure
  // here; it is told by `usedWebSearch` being false.
  if (search.failed && !search.completed) throw new ArkResponsesIncompleteError();
  const output = objectsIn(value.output);
  const citations: Citation[] = [];
  collectSources(citations, value);
  return {
    text:
      typeof value.output_text === "string"
        ? value.output_text
        : textOfParts(output, "message", "content", (type) => type === "output_text"),
    reasoningText: textOfParts(output, "reasoning", "summary", (type) => (type ?? "summary_text") === "summary_text"),
    usage: readUsage(value.usage),
    sources: sourceLinks(citations),
    usedWebSearch: search.completed,
  };
};

/**
 * A result that has no status counts as complete, and null means the same as absent for the other
 * two members. A status in capitals is accepted.
 */
const isComplete = ({ status, incomplete_details, error }: PlainObject): boolean =>
  (typeof status !== "string" || status.toLowerCase() === "completed") &&
  (incomplete_details ?? null) === null &&
  (error ?? null) === null;

const objectsIn = (list: unknown): readonly PlainObject[] => (Array.isArray(list) ? list.filter(isPlainObject) : []);

/**
 * Joins the wanted parts in their order with nothing between them, so "High" and " tide" from two
 * messages become "High tide". A part whose text is no string adds nothing.
 */
const textOfParts = (
  output: readonly PlainObject[],
  itemType: string,
  member: "content" | "summary",
  isWanted: (type: unknown) => boolean,
): string =>
  output
    .filter(({ type }) => type === itemType)
    .flatMap((item) => objectsIn(item[member]))
    .filter(({ type }) => isWanted(type))
    .map(({ text }) => (typeof text === "string" ? text : ""))
    .join("");

const readUsage = (value: unknown): TokenUsage | undefined => {
  const { input_tokens: input, output_tokens: output, total_tokens: total } = isPlainObject(value) ? value : {};
  const hasInput = typeof input === "number";
  const hasOutput = typeof output === "number";
  // Usage is undefined only when none of the three numbers is there. Without a total it is added
  // up, a missing side counting as 0: input 2 and output 5 give 7.
  if (!hasInput && !hasOutput && typeof total !== "number") return undefined;
  return {
    ...(hasInput && { inputTokens: input }),
    ...(hasOutput && { outputTokens: output }),
    totalTokens: typeof total === "number" ? total : (hasInput ? input : 0) + (hasOutput ? output : 0),
  };
};

/** What became of the web searches that are named anywhere in an event or a result. */
const webSearchCallState = (value: unknown): { readonly completed: boolean; readonly failed: boolean } => {
  const states = new Set<string>();
  const remaining: unknown[] = [value];
  // The list grows while it is walked.
  for (const item of remaining) {
    if (typeof item !== "object" || item === null) continue;
    // The loop also visits what is pushed here, so nested objects and arrays are reached at any
    // depth without recursion.
    for (const member of Object.values(item)) remaining.push(member);
    const { type, status } = isPlainObject(item) ? item : {};
    const name = typeof type === "string" ? type.toLowerCase() : "";
    if (name !== "web_search_call" && !name.includes("web_search_call.")) continue;
    // An item's own status comes first. Without one, the end of the type is taken:
    // "response.web_search_call.completed" gives "completed". A bare "web_search_call" gives its
    // own name, which counts as neither completed nor failed.
    states.add(typeof status === "string" ? status.toLowerCase() : name.slice(name.lastIndexOf(".") + 1));
  }
  return {
    completed: states.has("completed"),
    failed: ["failed", "cancelled", "canceled"].some((state) => states.has(state)),
  };
};

/**
 * The only members that are followed in search of citations. A citation under another name is
 * found only if `addUrlSource` unwraps it, as it does `url_citation`.
 */
const citingMembers = ["annotation", "annotations", "content", "output", "item", "action", "sources", "response"];

/** Adds whatever an event or a result cites. */
const collectSources = (citations: Citation[], value: unknown): void => {
  if (Array.isArray(value)) for (const item of value) collectSources(citations, item);
  if (!isPlainObject(value)) return;
  addUrlSource(citations, value);
  for (const member of citingMembers) collectSources(citations, value[member]);
};

const addUrlSource = (citations: Citation[], citation: PlainObject): void => {
  if (isPlainObject(citation.url_citation)) addUrlSource(citations, citation.url_citation);
  // An object without a type counts as a link if its `url` is a string, so `{ url }` alone is
  // enough. Duplicates are pushed as well.
  const { type = "url", url, title } = citation;
  if (typeof url === "string" && (type === "url" || type === "url_citation")) citations.push({ url, title });
};
