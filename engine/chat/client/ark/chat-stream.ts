/*
 * Asks a question of a chat completions endpoint and passes text and reasoning on while they
 * arrive. `streamArkChatCompletions` builds one request and sends it with the web view's fetch; it
 * repeats it as an XMLHttpRequest only while nothing has been passed on and the server has not
 * answered with an error. Both routes feed a new chat completions parser, so their results have
 * the same form. The attempt is a callback of `withThinkingIfAccepted`, whose argument says
 * whether the body carries the thinking options.
 */
import { turnFailures } from "#engine/language/failures/turn-failures.ts";
import type { WebViewHttp } from "#engine/platform/platform.ts";
import { webViewFetch, webViewXmlHttpRequest } from "#engine/platform/web-view-http.ts";
import { createAbortError, isAbortError } from "#engine/shared/errors.ts";
import { createError, failureText } from "#engine/shared/failures.ts";
import { toTextMessages } from "../message-text.ts";
import { arkEffort, arkThinking } from "../reasoning-options.ts";
import { ArkHttpError, ArkStreamProviderError, errorBodyLimit, readArkHttpError } from "./ark-errors.ts";
import {
  type ArkListeners,
  type ArkPost,
  type ArkQuestion,
  arkHeaders,
  postToArk,
  withThinkingIfAccepted,
} from "./ark-request.ts";
import { type ArkChatResult, createChatCompletionsParser } from "./chat-parser.ts";
import { parseStream, type StreamParser } from "./event-stream.ts";

export interface ArkChatQuestion extends ArkQuestion {
  readonly instructions?: string | undefined;
}

/** Streams an answer. Null for a question that cannot be asked in this way, and when no stream can be read. */
export const streamArkChatCompletions = async (
  http: WebViewHttp,
  question: ArkChatQuestion,
): Promise<ArkChatResult | null> => {
  const { provider, modelId, signal, effort } = question;
  const { baseUrl, apiKey } = provider;
  const messages = toTextMessages(question.instructions, question.messages);
  if (!messages || !baseUrl || !apiKey) return null;
  const RequestClass = webViewXmlHttpRequest(http);

  return withThinkingIfAccepted(async (withThinking) => {
    // When `withThinking` is false this is `false` too, and spreading that into the body adds no
    // members.
    const thinking = withThinking && { thinking: arkThinking(effort), reasoning_effort: arkEffort(effort) };
    const body = JSON.stringify({ model: modelId, messages, stream: true, ...thinking });
    const url = `${baseUrl}/chat/completions`;
    const post: ArkPost = { url, apiKey, body, signal, accept: "text/event-stream" };
    // Belongs to one attempt. It is set before the caller's listener runs, and from then on a
    // second request is ruled out, since it would pass the beginning of the answer on twice.
    let hasOutput = false;
    const listeners: ArkListeners = {
      onText: (text) => {
        hasOutput = true;
        question.onText(text);
      },
      onReasoning: (text) => {
        hasOutput = true;
        question.onReasoning(text);
      },
    };
    try {
      const result = await fetchArkChatStream(webViewFetch(http), post, listeners);
      // A null result means that the response had no body, so the other route gets its turn.
      // Without a request class, the caller gets the null.
      if (result || !RequestClass) return result;
    } catch (error) {
      // A refused status or a provider's error inside the stream is an answer, not a broken
      // connection, so it is thrown. A connection that drops before the first piece of output
      // leads to the second route; one that drops after it does not.
      const isAnswered = hasOutput || error instanceof ArkHttpError || error instanceof ArkStreamProviderError;
      if (isAnswered || signal?.aborted || isAbortError(error) || !RequestClass) throw error;
    }
    // Some networks and web views break a fetched stream that they let through in this older way.
    return xhrArkChatStream(RequestClass, post, listeners);
  });
};

/** Null when the response has no body to read. */
const fetchArkChatStream = async (
  send: typeof fetch,
  post: ArkPost,
  { onText, onReasoning }: ArkListeners,
): Promise<ArkChatResult | null> => {
  const response = await postToArk(send, post);
  if (!response.ok) throw await readArkHttpError(response, refusedMessage(response.status));
  if (!response.body) return null;
  return parseStream(response.body, createChatCompletionsParser(onText, onReasoning), post.signal);
};

const xhrArkChatStream = async (
  RequestClass: typeof XMLHttpRequest,
  post: ArkPost,
  { onText, onReasoning }: ArkListeners,
): Promise<ArkChatResult> => {
  const { signal } = post;
  // A signal that is already aborted fires no further event, so the listener below would not stop
  // this request.
  if (signal?.aborted) throw createAbortError();
  const xhr = new RequestClass();
  const stop = (): void => xhr.abort();
  signal?.addEventListener("abort", stop);
  try {
    // The promise's executor runs at once, which puts the handlers in place before `open` and
    // `send`.
    const result = receiveStream(xhr, createChatCompletionsParser(onText, onReasoning));
    xhr.open("POST", post.url);
    for (const [name, value] of Object.entries(arkHeaders(post))) xhr.setRequestHeader(name, value);
    xhr.send(post.body);
    return await result;
  } finally {
    signal?.removeEventListener("abort", stop);
  }
};

const receiveStream = <Result>(xhr: XMLHttpRequest, parser: StreamParser<Result>): Promise<Result> =>
  new Promise((resolve, reject) => {
    // How much of `responseText` the parser has had. That property holds the whole response so
    // far: with 10 characters read and 25 there, only the last 15 are pushed.
    let read = 0;
    const isOk = (): boolean => xhr.status >= 200 && xhr.status <= 299;
    const readOn = (): void => {
      const { responseText } = xhr;
      const start = read;
      read = responseText.length;
      parser.push(responseText.slice(start));
    };
    xhr.onprogress = () => {
      try {
        if (isOk()) readOn();
      } catch (error) {
        // The order matters: `abort` fires `onabort`, and its rejection would hide the parser's
        // error if it came first.
        reject(error);
        xhr.abort();
      }
    };
    xhr.onload = () => {
      if (!isOk()) {
        const body = xhr.responseText.slice(0, errorBodyLimit);
        reject(new ArkHttpError(refusedMessage(xhr.status), xhr.status, body));
        return;
      }
      try {
        // Text may have come since the last progress event, so the rest is read before the parser
        // is asked to finish.
        readOn();
        resolve(parser.finish());
      } catch (error) {
        reject(error);
      }
    };
    xhr.onerror = () => reject(createError(turnFailures.arkUnreachable));
    xhr.onabort = () => reject(createAbortError());
  });

const refusedMessage = (status: number): string => failureText(turnFailures.arkRefused, { status });
