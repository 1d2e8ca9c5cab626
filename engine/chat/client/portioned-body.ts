import { breathe } from "#engine/shared/async.ts";

/** Some dozens of events. */
const portionBytes = 4_096;

/**
 * The same response, with its body in small portions and breaks between them. A stream that was held up on its way, or
 * while the app slept, arrives in pieces of thousands of events, and the client library reads each piece in one go.
 */
export const withPortionedBody = (response: Response): Response => {
  if (response.status !== 200 || !response.body) return response;
  const reader = response.body.getReader();
  let rest: Uint8Array = new Uint8Array();
  const body = new ReadableStream<Uint8Array>(
    {
      pull: async (controller) => {
        await breathe();
        if (rest.length === 0) {
          const { done, value } = await reader.read();
          if (done) return controller.close();
          rest = value;
        }
        controller.enqueue(rest.subarray(0, portionBytes));
        rest = rest.subarray(portionBytes);
      },
      cancel: (reason) => reader.cancel(reason),
    },
    { highWaterMark: 0 },
  );
  return new Response(body, response);
};
