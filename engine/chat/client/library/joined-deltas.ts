import type { LanguageModelMiddleware } from "ai";
import { yieldToPage } from "#engine/shared/async.ts";

type ModelStream = Awaited<ReturnType<NonNullable<LanguageModelMiddleware["wrapStream"]>>>["stream"];
export type StreamPart = ModelStream extends ReadableStream<infer Part> ? Part : never;
type Delta = Extract<StreamPart, { type: "text-delta" | "reasoning-delta" }>;

/** Less than a reader notices. */
const joinWindowMs = 50;

/**
 * Lets a text into the client library in at most twenty pieces a second. Each piece passes more than a dozen streams there,
 * and collecting what thousands of them leave behind stops the page for a tenth of a second at a time.
 */
export const joinedDeltas: LanguageModelMiddleware = {
  wrapStream: async ({ doStream }) => {
    const result = await doStream();
    return { ...result, stream: joinDeltas(result.stream) };
  },
};

/** The same parts in their order. The first piece of a text never waits, nor does one that comes after a pause. */
export const joinDeltas = (stream: ModelStream): ModelStream => {
  const reader = stream.getReader();
  /** A part that was asked for and belongs to no piece so far. A failure of the stream waits here for its turn, too. */
  let ahead: ReturnType<typeof reader.read> | null = null;
  let last: { readonly part: StreamPart; readonly at: number } | null = null;

  const gather = async (first: Delta, milliseconds: number): Promise<Delta> => {
    let timer: ReturnType<typeof setTimeout> | undefined;
    const over = new Promise<null>((done) => {
      timer = setTimeout(done, milliseconds, null);
    });
    let joined = first;
    for (;;) {
      ahead = reader.read();
      const part = (await Promise.race([over, ahead]).catch(() => null))?.value;
      if (!part || !continues(joined, part)) break;
      // As the library does it: what was said last of a text counts.
      const providerMetadata = part.providerMetadata ?? joined.providerMetadata;
      joined = { ...joined, delta: joined.delta + part.delta, providerMetadata };
      await yieldToPage();
    }
    clearTimeout(timer);
    return joined;
  };

  return new ReadableStream(
    {
      pull: async (controller) => {
        const { done, value } = await (ahead ?? reader.read());
        ahead = null;
        if (done) return controller.close();
        const early = last ? last.at + joinWindowMs - performance.now() : 0;
        const part = last && early > 0 && continues(last.part, value) ? await gather(value, early) : value;
        last = { part, at: performance.now() };
        controller.enqueue(part);
      },
      cancel: (reason) => reader.cancel(reason),
    },
    { highWaterMark: 0 },
  );
};

const isDelta = (part: StreamPart): part is Delta => part.type === "text-delta" || part.type === "reasoning-delta";

const continues = (earlier: StreamPart, part: StreamPart): part is Delta =>
  isDelta(earlier) && isDelta(part) && earlier.delta !== "" && earlier.type === part.type && earlier.id === part.id;
