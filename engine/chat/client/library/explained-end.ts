import type { LanguageModelMiddleware } from "ai";
import { plainObject } from "#engine/shared/plain-data.ts";
import type { StreamPart } from "./joined-deltas.ts";

// Where the client library would mistake how an answer ended, it is told once more.

/**
 * Some services end a stream with "[DONE]" and never tell why the answer ended, or put a blank reason into every event. The
 * library goes by the last reason, and would take the answer for one that broke off. It would also read what comes behind
 * the mark, such as a bill, as a piece of the answer.
 */
export const explainEnd =
  (send: typeof fetch): typeof fetch =>
  async (input, init) => {
    const response = await send(input, init);
    return response.ok && response.body ? new Response(response.body.pipeThrough(endWhenDone()), response) : response;
  };

const endWhenDone = (): TransformStream<Uint8Array<ArrayBuffer>, Uint8Array<ArrayBuffer>> => {
  const decoder = new TextDecoder();
  const encoder = new TextEncoder();
  /** The last of what was passed on, since either mark may come in two pieces. */
  let passed = "\n";
  let reason = "stop";
  return new TransformStream({
    transform: (bytes, controller) => {
      const text = passed + decoder.decode(bytes, { stream: true });
      const done = doneEvent.exec(text);
      const told = done ? text.slice(0, done.index + done[0].length) : text;
      for (const [, given] of told.matchAll(givenReason)) reason = given ?? reason;
      controller.enqueue(encoder.encode(told.slice(passed.length) + (done ? eventWith(reason) : "")));
      if (done) controller.terminate();
      passed = text.slice(-longestMark);
    },
  });
};

/** Not all services keep to the form of an event. */
const doneEvent = /[\r\n] *(?:data: *)?\[DONE\]/;
const givenReason = /"finish_reason"\s*:\s*"(?!null")([^"]+)"/g;
const longestMark = 80;

const eventWith = (reason: string): string =>
  `\n\ndata: ${JSON.stringify({ choices: [{ index: 0, delta: {}, finish_reason: reason }] })}\n\n`;

/**
 * After an event of OpenAI's Responses that it could not read, such as the thoughts of some relays, the library takes any
 * end for a failure: it runs none of the tools that were called, and forgets that an answer was cut.
 */
export const rememberedEnd: LanguageModelMiddleware = {
  transformParams: async ({ params }) => ({ ...params, includeRawChunks: true }),
  wrapStream: async ({ doStream }) => {
    const result = await doStream();
    let end: FinishReason | null = null;
    const told = new TransformStream<StreamPart, StreamPart>({
      transform: (part, controller) => {
        if (part.type === "raw") end = endIn(part.rawValue) ?? end;
        else if (part.type !== "finish" || part.finishReason.unified !== "error") controller.enqueue(part);
        else controller.enqueue({ ...part, finishReason: end ?? part.finishReason });
      },
    });
    return { ...result, stream: result.stream.pipeThrough(told) };
  },
};

type FinishReason = Extract<StreamPart, { type: "finish" }>["finishReason"];

const endIn = (event: unknown): FinishReason | null => {
  const { type, response } = plainObject(event);
  if (type !== "response.completed" && type !== "response.incomplete") return null;
  const { reason } = plainObject(plainObject(response).incomplete_details);
  return typeof reason === "string" ? { unified: "other", raw: reason } : { unified: "stop", raw: undefined };
};
