import { turnFailures } from "#engine/language/failures/turn-failures.ts";
import { failureText } from "#engine/shared/failures.ts";
import { isPlainObject } from "#engine/shared/plain-data.ts";
import { isRefusedRequest, isThinkingRejection, saysToolsUnsupported } from "../model-errors.ts";

/** The response has a failure status. */
export class ArkHttpError extends Error {
  override readonly name = "ArkHttpError";
  readonly status: number;
  /** The beginning of the error body. It tells the reasons apart and is never shown. */
  readonly responseBody: string;
  /** What the body says in words. */
  readonly detail: string;

  constructor(message: string, status: number, responseBody = "") {
    super(message);
    this.status = status;
    this.responseBody = responseBody;
    this.detail = summarizeErrorBody(responseBody);
  }
}

/** The vendor broke a chat stream off with an error of its own. */
export class ArkStreamProviderError extends Error {
  override readonly name = "ArkStreamProviderError";
  constructor() {
    super(failureText(turnFailures.arkFailed));
  }
}

export class ArkChatStreamEndedError extends Error {
  override readonly name = "ArkChatStreamEndedError";
  constructor() {
    super(failureText(turnFailures.arkEndedEarly));
  }
}

/** The vendor reports that a search answer failed or is only a part. */
export class ArkResponsesIncompleteError extends Error {
  override readonly name = "ArkResponsesIncompleteError";
  constructor() {
    super(failureText(turnFailures.arkSearchIncomplete));
  }
}

export class ArkResponsesStreamEndedError extends Error {
  override readonly name = "ArkResponsesStreamEndedError";
  constructor() {
    super(failureText(turnFailures.arkSearchEndedEarly));
  }
}

/** Whether the model refused the thinking options, so that it may answer without them. */
export const isArkThinkingRejection = (error: unknown): boolean =>
  error instanceof ArkHttpError && isRefusedRequest(error) && isThinkingRejection(error.detail);

/** Whether the model cannot search, or not in this way. */
export const isArkToolsRejection = (error: unknown): boolean =>
  error instanceof ArkHttpError && isRefusedRequest(error) && saysToolsUnsupported(error.detail);

/** So much of an error body is read: bytes of a response, characters of a text at hand. */
export const errorBodyLimit = 4_000;

export const readArkHttpError = async (response: Response, message: string): Promise<ArkHttpError> =>
  new ArkHttpError(message, response.status, await readBodyStart(response));

const readBodyStart = async ({ body }: Response): Promise<string> => {
  const reader = body?.getReader();
  const decoder = new TextDecoder();
  let text = "";
  let left = errorBodyLimit;
  try {
    while (reader && left > 0) {
      const { done, value } = await reader.read();
      if (done) return text;
      text += decoder.decode(value.subarray(0, left), { stream: true });
      left -= value.length;
    }
    reader?.cancel().catch(() => undefined);
  } catch {
    // What came before the connection broke may still tell the reason.
  }
  return text;
};

/** The texts that name the reason, in the forms in which the vendor and the model proxy send them. */
export const summarizeErrorBody = (text: string): string => {
  const body = parseBody(text);
  if (typeof body === "string") return body;
  if (!isPlainObject(body)) return "";
  const error = body.error ?? body;
  const { message, code, param, type } = isPlainObject(error) ? error : { message: error };
  const outerCode = error === body ? undefined : body.code;
  return [message, code, param, type, outerCode].filter((part) => typeof part === "string").join(" ");
};

const parseBody = (text: string): unknown => {
  try {
    return JSON.parse(text);
  } catch {
    return text;
  }
};
