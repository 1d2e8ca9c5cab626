import { yieldToPage } from "#engine/shared/async.ts";

/** Takes a stream's decoded text in whatever pieces it arrives. */
export interface StreamParser<Result> {
  push(text: string): void;
  /** Fails when the stream was not complete. */
  finish(): Result;
}

/** What the last event says instead of JSON. */
export const streamEnd = "[DONE]";

/** Hands on the data of each event, parsed. */
export const createEventReader = (onData: (data: unknown) => void): StreamParser<void> => {
  let partialLine = "";
  const readLine = (line: string): void => {
    const text = line.trim();
    const data = text.startsWith("data:") ? text.slice("data:".length).trim() : "";
    if (data) onData(data === streamEnd ? streamEnd : JSON.parse(data));
  };
  return {
    // Only the new text is searched, so that a long line costs no more when it comes in many pieces.
    push: (text) => {
      let start = 0;
      for (let end = text.indexOf("\n"); end >= 0; end = text.indexOf("\n", start)) {
        const line = partialLine + text.slice(start, end);
        partialLine = "";
        start = end + 1;
        readLine(line);
      }
      partialLine += text.slice(start);
    },
    finish: () => readLine(partialLine),
  };
};

/** Feeds a response's body to the parser as it arrives. */
export const parseStream = async <Result>(
  body: ReadableStream<Uint8Array>,
  parser: StreamParser<Result>,
  signal: AbortSignal | undefined,
): Promise<Result> => {
  const reader = body.getReader();
  const decoder = new TextDecoder();
  try {
    for (;;) {
      await yieldToPage();
      const { done, value } = await reader.read();
      signal?.throwIfAborted();
      parser.push(decoder.decode(value, { stream: !done }));
      if (done) return parser.finish();
    }
  } catch (error) {
    // Or the vendor would go on writing, at the account's cost, what nobody reads.
    reader.cancel().catch(() => undefined);
    throw error;
  }
};
