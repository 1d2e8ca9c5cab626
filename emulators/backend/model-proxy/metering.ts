import { tokenCount } from "#emulators/models/answers/tokens.ts";
import { knownModels, type VendorSlug } from "#emulators/models/known-models.ts";

/** Micro-dollars to hold back for a call before its real cost is known. */
export const estimateCost = (slug: VendorSlug, model: string, body: string): Estimate => {
  const [input, output] = priceOf(slug, model);
  // Attached files travel as long runs of Base64 and count as a picture does, whatever their size.
  // A pattern that counts the length itself runs out of stack after a few megabytes.
  const written = body.replace(/[A-Za-z0-9+/=_-]+/g, (run) => (run.length < 2_000 ? run : "x".repeat(4_000)));
  const asked = Number(
    /"max(?:_output|_completion)?_tokens"\s*:\s*(\d+)|"maxOutputTokens"\s*:\s*(\d+)/.exec(body)?.slice(1).find(Boolean),
  );
  const inputMicro = Math.ceil(tokenCount(written) * input);
  return { inputMicro, wholeMicro: inputMicro + Math.ceil(Math.min(asked || mostReserved, mostReserved) * output) };
};

export interface Estimate {
  readonly inputMicro: number;
  readonly wholeMicro: number;
}

const mostReserved = 8_192;

/**
 * Passes a response on and reads the tokens that its vendor reports on the way. `onEnd` gets the cost once the response is
 * complete or the client is gone; null when no tokens were reported by then.
 */
export const metered = (
  body: ReadableStream<Uint8Array>,
  slug: VendorSlug,
  model: string,
  onEnd: (micro: number | null) => void,
): ReadableStream<Uint8Array> => {
  const counts = new Map<string, number>();
  const decoder = new TextDecoder();
  const reader = body.getReader();
  let tail = "";
  const end = (): void => onEnd(costOf(slug, model, counts));
  return new ReadableStream(
    {
      pull: async (controller) => {
        try {
          const { done, value } = await reader.read();
          if (done) {
            end();
            controller.close();
            return;
          }
          const text = tail + decoder.decode(value, { stream: true });
          for (const [, name = "", count] of text.matchAll(reported)) {
            counts.set(name, Math.max(counts.get(name) ?? 0, Number(count)));
          }
          tail = text.slice(-80);
          controller.enqueue(value);
        } catch (error) {
          end();
          throw error;
        }
      },
      cancel: async (reason) => {
        end();
        await reader.cancel(reason);
      },
    },
    { highWaterMark: 0 },
  );
};

/** A number is complete once something else follows it. */
const reported =
  /"(prompt_tokens|input_tokens|promptTokenCount|completion_tokens|output_tokens|candidatesTokenCount|thoughtsTokenCount)"\s*:\s*(\d+)(?=\D)/g;

const costOf = (slug: VendorSlug, model: string, counts: ReadonlyMap<string, number>): number | null => {
  if (counts.size === 0) return null;
  const sum = (names: readonly string[]): number => names.reduce((total, name) => total + (counts.get(name) ?? 0), 0);
  const [input, output] = priceOf(slug, model);
  return Math.ceil(
    sum(["prompt_tokens", "input_tokens", "promptTokenCount"]) * input +
      sum(["completion_tokens", "output_tokens", "candidatesTokenCount", "thoughtsTokenCount"]) * output,
  );
};

const usualPrice = [1, 4] as const;

const priceOf = (slug: VendorSlug, model: string): readonly [number, number] =>
  knownModels[slug].find(({ id, candidates }) => id === model || candidates?.includes(model))?.price ?? usualPrice;
