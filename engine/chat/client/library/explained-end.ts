/**
 * Some services end a stream with "[DONE]" and never tell why the answer ended, or put a blank reason into every event. The
 * client library goes by the last reason, and would take the answer for one that broke off. It would also read what comes behind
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

const doneEvent = /[\r\n]data: *\[DONE\]/;
const givenReason = /"finish_reason"\s*:\s*"(?!null")([^"]+)"/g;
const longestMark = 80;

const eventWith = (reason: string): string =>
  `\n\ndata: ${JSON.stringify({ choices: [{ index: 0, delta: {}, finish_reason: reason }] })}\n\n`;
