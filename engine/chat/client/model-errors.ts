import { genericModelErrorMessage, turnFailures } from "#engine/language/failures/turn-failures.ts";
import { isMissingCodeError } from "#engine/language/service-errors.ts";
import { createError, failureText } from "#engine/shared/failures.ts";
import { isPlainObject } from "#engine/shared/plain-data.ts";
import { hasFileParts } from "./message-text.ts";
import type { ModelTurnRequest } from "./model-turn.ts";

/** What the user is told: a fixed text that quotes nothing of the vendor, which may repeat keys and prompts. */
export const mapModelError = (
  error: unknown,
  { abortSignal, messages = [] }: Partial<ModelTurnRequest> = {},
): Error => {
  if (abortSignal?.aborted || (error instanceof Error && error.name === "AbortError")) {
    return Object.assign(new Error("aborted"), { name: "AbortError" });
  }
  // The library did not come, and no vendor was asked.
  if (error instanceof TypeError && isMissingCodeError(error.message)) return error;
  const status = errorStatus(error);
  const texts = collectErrorTexts(error).join(" ");
  const known = proxyRefusals.find((refusal) => refusal.status === status && texts.includes(refusal.code));
  if (known) return new Error(known.message);
  if (hasFileParts(messages) && refusesFiles(error, texts)) {
    return createError(turnFailures.fileRefused);
  }
  return new Error(genericModelErrorMessage);
};

/** The model proxy's own refusals. It may name the code anywhere in its response. */
const proxyRefusals = [
  {
    status: 402,
    code: "ACCOUNT_RESERVATION_EXCEEDED",
    message: failureText(turnFailures.reservationExceeded),
  },
  { status: 402, code: "ACCOUNT_BUDGET_EXCEEDED", message: failureText(turnFailures.budgetExceeded) },
  { status: 426, code: "", message: failureText(turnFailures.versionOutdated) },
  {
    status: 400,
    code: "HOSTED_TOOLS_UNAVAILABLE",
    message: failureText(turnFailures.paidToolRefused),
  },
  {
    status: 400,
    code: "UNMETERED_OPTION",
    message: failureText(turnFailures.unmeteredOption),
  },
] as const;

/** Routers find no model that takes a picture, and proxies take no long request. */
const refusesFiles = (error: unknown, texts: string): boolean =>
  (isRefusedRequest(error) && !accountTerms.test(texts)) ||
  errorStatus(error) === 413 ||
  (errorStatus(error) === 404 && /support (?:image|file) input/i.test(texts));

/** Some vendors refuse a request for the account in the same way as for what it holds. */
const accountTerms = /api[ _-]?key|credit|billing|location/i;

/** How far below an error its causes and the parts of its body are looked at. */
const deepest = 3;

/** The HTTP status that an error or one of its causes names. */
export const errorStatus = (error: unknown, depth = 0): number | undefined => {
  if (!isPlainObject(error) || depth > deepest) return undefined;
  const status = [error.statusCode, error.status].find((value) => typeof value === "number");
  return status ?? errorStatus(error.cause, depth + 1);
};

const textMembers = ["message", "responseBody", "body", "data", "error", "cause", "code", "param", "detail"] as const;
const maxTextLength = 4_000;

/** Every text that an error, its causes and its response hold about the reason. */
export const collectErrorTexts = (error: unknown): readonly string[] => {
  const texts: string[] = [];
  const visited = new Set<unknown>();
  const visit = (value: unknown, depth: number): void => {
    if (typeof value === "string") texts.push(value.slice(0, maxTextLength));
    if (!isPlainObject(value) || depth === deepest || visited.has(value)) return;
    visited.add(value);
    for (const member of textMembers) visit(value[member], depth + 1);
  };
  visit(error, 0);
  return texts;
};

const refusal =
  /unknown|unsupported|unrecognized|unexpected|invalid|extra|additional|not\s+(?:allowed|permitted|supported)|does\s+not\s+support|不支持|未知|无效|非法|不允许|多余/i;

const saysThinkingUnsupported = (text: string): boolean => /\bthinking\b|思考/i.test(text) && refusal.test(text);

/** The model proxy hides what a vendor said behind one sentence, so that may stand for a refused option too. */
export const isThinkingRejection = (text: string): boolean =>
  saysThinkingUnsupported(text) || text.trim().toLowerCase() === "the upstream model request failed";

export const saysToolsUnsupported = (text: string): boolean =>
  /\bresponses?\b|web[_ -]?search|tool_choice|\btools?\b/i.test(text) && refusal.test(text);

/** Whether a vendor turned the request down for one of its reasoning options, so that it may pass without them. */
export const refusesReasoning = (error: unknown): boolean =>
  isRefusedRequest(error) &&
  collectErrorTexts(error).some(
    (text) =>
      isThinkingRejection(text) || (/reasoning|effort|thinking|encrypted content/i.test(text) && refusal.test(text)),
  );

/** Whether a model answers only in the other way: as a stream, or in one piece. */
export const refusesDelivery = (error: unknown): boolean =>
  isRefusedRequest(error) && collectErrorTexts(error).some((text) => /\bstream(?:ing)?\b/i.test(text));

/** Whether a vendor turned the request down for the length that it allows the answer. */
export const refusesLength = (error: unknown): boolean =>
  isRefusedRequest(error) &&
  collectErrorTexts(error).some((text) => /max_(?:output_)?tokens|maximum context length/i.test(text));

/** Whether it is the request itself that the vendor finds fault with. */
export const isRefusedRequest = (error: unknown): boolean => [400, 422].includes(errorStatus(error) ?? 0);
