import { streamEnd } from "../ark/event-stream.ts";

/**
 * Some services end a stream with "[DONE]" and never tell why the answer ended, or put a blank reason into every event. The
 * client library goes by the last reason, and would take the answer for one that broke off. So it is told once more.
 */
export const explainEnd =
  (send: typeof fetch): typeof fetch =>
  async (input, init) => {
    const response = await send(input, init);
    return response.ok && response.body ? new Response(response.body.pipeThrough(addReason()), response) : response;
  };

const addReason = (): TransformStream<Uint8Array<ArrayBuffer>, Uint8Array<ArrayBuffer>> => {
  const decoder = new TextDecoder();
  let end = "";
  let reason = "stop";
  return new TransformStream({
    transform: (bytes, controller) => {
      const text = end + decoder.decode(bytes, { stream: true });
      for (const [, given] of text.matchAll(givenReason)) reason = given ?? reason;
      end = text.slice(-longestMark);
      controller.enqueue(bytes);
    },
    flush: (controller) => {
      if (end.trimEnd().endsWith(streamEnd)) controller.enqueue(new TextEncoder().encode(eventWith(reason)));
    },
  });
};

const givenReason = /"finish_reason"\s*:\s*"(?!null")([^"]+)"/g;

/** Either mark may come in two pieces. */
const longestMark = 80;

const eventWith = (reason: string): string =>
  `\n\ndata: ${JSON.stringify({ choices: [{ index: 0, delta: {}, finish_reason: reason }] })}\n\n`;
