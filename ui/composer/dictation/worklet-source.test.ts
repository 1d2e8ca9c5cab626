/*
 * Evaluates the worklet's source text with the two globals it expects passed in, and checks what
 * its processor posts. `open` builds the processor on registration and gathers its messages. The
 * tests feed blocks to `process`, then call `port.onmessage`, which flushes what is left, before
 * they compare samples.
 */
import { expect, test } from "vitest";
import { dictationWorkletSource } from "./worklet-source.ts";

interface Processor {
  readonly port: { onmessage(): void };
  process(inputs: readonly (readonly Float32Array[])[]): boolean;
}

/** A processor as the browser makes it, and what it tells. */
const open = () => {
  const told: { readonly bytes?: ArrayBuffer }[] = [];
  class AudioWorkletProcessor {
    port = { postMessage: (message: object) => told.push(message) };
  }
  const made: Processor[] = [];
  const register = (_name: string, Made: new () => Processor) => made.push(new Made());
  // The text sees none of this module's names, only globals and these two parameters.
  new Function("AudioWorkletProcessor", "registerProcessor", dictationWorkletSource)(AudioWorkletProcessor, register);
  const samples = () => told.flatMap(({ bytes }) => (bytes ? [...new Int16Array(bytes)] : []));
  return { told, processor: made[0], samples };
};

test("the worklet mixes all channels into one, and loses nothing at the end", () => {
  const { told, processor, samples } = open();
  const quantum = [new Float32Array(128).fill(1), new Float32Array(128).fill(-0.5)];
  const heard = [[], ...Array.from({ length: 20 }, () => quantum)].map((channels) => processor?.process([channels]));
  processor?.port.onmessage();
  expect([new Set(heard), processor?.process([quantum])]).toEqual([new Set([true]), false]);
  // The mean of 1 and -0.5 is 0.25; times 32,767 that is 8,191.75, rounded to 8,192.
  expect([samples().length, new Set(samples())]).toEqual([20 * 128, new Set([8_192])]);
  // The 19th full block brings 2,432 samples, past the 2,400 of a chunk, and they are sent; the
  // last 128 go at the end. With `capturing` and `end` that makes four messages.
  expect([told[0], told.length, told.at(-1)]).toEqual([{ capturing: true }, 4, { end: true }]);
});

test("what is louder than a sample can hold is as loud as it can be", () => {
  const { processor, samples } = open();
  processor?.process([[new Float32Array([-1, 1, Number.NaN, -7, 0.5])]]);
  processor?.port.onmessage();
  expect(samples()).toEqual([-32_768, 32_767, 0, -32_768, 16_384]);
});
