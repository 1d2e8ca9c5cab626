import { releasableSignal, untilAborted } from "#engine/shared/async.ts";

/** So long, because the strongest models may think for many minutes without a word. */
const maxSilentMinutes = 15;

/**
 * The outcome of a call to a model. It ends at once, whatever a vendor or a tool is busy with, when it is stopped or when
 * nothing was heard of the model for too long: the call tells each sign of life through `onOutput`.
 */
export const untilStalled = async <Result>(
  call: (signal: AbortSignal, onOutput: () => void) => Promise<Result>,
  stop?: AbortSignal,
): Promise<Result> => {
  const stalled = new AbortController();
  const { signal, release } = releasableSignal(stop, stalled.signal);
  // Counted, not read from a clock: a page that has slept must first get to read what came meanwhile.
  let silentMinutes = 0;
  const counter = setInterval(() => {
    silentMinutes += 1;
    if (silentMinutes > maxSilentMinutes) stalled.abort(new Error("The model has fallen silent"));
  }, 60_000);
  const onOutput = (): void => {
    silentMinutes = 0;
  };
  try {
    return await untilAborted(call(signal, onOutput), signal);
  } finally {
    clearInterval(counter);
    release();
  }
};
