import { streamEnd } from "../ark/event-stream.ts";

/**
 * Some services end a stream with "[DONE]" and never tell why the answer ended. The client library would take it for one
 * that broke off, so the reason is added for them.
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
  let hasReason = false;
  return new TransformStream({
    transform: (bytes, controller) => {
      const text = end + decoder.decode(bytes, { stream: true });
      hasReason ||= /"finish_reason"\s*:\s*"/.test(text);
      end = text.slice(-longestMark);
      controller.enqueue(bytes);
    },
    flush: (controller) => {
      if (!hasReason && end.trimEnd().endsWith(streamEnd)) controller.enqueue(new TextEncoder().encode(reasonEvent));
    },
  });
};

/** Either mark may come in two pieces. */
const longestMark = 40;

const reasonEvent = `\n\ndata: ${JSON.stringify({ choices: [{ index: 0, delta: {}, finish_reason: "stop" }] })}\n\n`;
