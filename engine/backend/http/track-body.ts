export type BodyEnd = "read" | "cancelled" | "failed";

/** Responses without a body: a response object with one of these refuses even an empty one. */
export const bodylessStatuses: ReadonlySet<number> = new Set([204, 205, 304]);

/** The same response, which tells once how its body ended. The body passes through piece by piece, as it is read. */
export const trackBody = (
  response: Response,
  onEnd: (how: BodyEnd) => void,
  onPiece?: (piece: Uint8Array) => void,
): Response => {
  if (!response.body || bodylessStatuses.has(response.status)) {
    onEnd("read");
    return response;
  }
  const reader = response.body.getReader();
  let ended = false;
  const end = (how: BodyEnd): void => {
    if (!ended) onEnd(how);
    ended = true;
  };
  const body = new ReadableStream<Uint8Array>(
    {
      pull: async (controller) => {
        try {
          const { done, value } = await reader.read();
          if (!done) {
            onPiece?.(value);
            return controller.enqueue(value);
          }
        } catch (error) {
          end("failed");
          throw error;
        }
        end("read");
        controller.close();
      },
      cancel: (reason) => {
        const cancelled = reader.cancel(reason);
        end("cancelled");
        return cancelled;
      },
    },
    // Nothing is read ahead: a body that nobody wants must not look broken when its time is over.
    { highWaterMark: 0 },
  );
  const { status, statusText, headers, url, redirected, type } = response;
  return Object.defineProperties(new Response(body, { status, statusText, headers }), {
    url: { value: url },
    redirected: { value: redirected },
    type: { value: type },
  });
};
