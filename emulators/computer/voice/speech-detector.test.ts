/*
 * Feeds made-up tones through the encoding and checks what the detector and the loudness measure
 * make of them.
 */
import { expect, test } from "vitest";
import { SpeechDetector } from "./speech-detector.ts";
import { encodeSound, frameLength, frameMs, loudnessOf } from "./telephone-sound.ts";

/** Pieces of a tone, as they arrive. */
const sound = (milliseconds: number, volume: number) =>
  Array.from({ length: milliseconds / frameMs }, () =>
    encodeSound(Array.from({ length: frameLength }, (_, index) => volume * Math.sin(index))),
  );

// The first 500 ms are too soft to count. Then 1,000 + 400 + 600 ms are one utterance of 2
// seconds, as the gap is under 700 ms and the closing pause is not counted. The last tone is cut
// off at 5.
test("someone who speaks is heard until a long pause, or for five seconds", () => {
  const detector = new SpeechDetector();
  const heard = [
    ...sound(500, 0.01),
    ...sound(1_000, 0.2),
    ...sound(400, 0),
    ...sound(600, 0.1),
    ...sound(900, 0),
    ...sound(5_000, 0.5),
  ].map((piece) => detector.hear(loudnessOf(piece)));
  expect(heard.filter((change) => change !== "silence" && change !== "going on")).toEqual(["started", 2, "started", 5]);
});

test("sound is as loud after its way over the line as before", () => {
  // The 3 is clipped to 1.
  for (const volume of [0, 0.01, 0.1, 0.5, 1, 3]) {
    const expected = Math.min(volume, 1);
    expect(loudnessOf(encodeSound([volume, -volume]))).toBeCloseTo(expected, 1);
    expect(Math.abs(loudnessOf(encodeSound([volume, -volume])) - expected)).toBeLessThanOrEqual(expected * 0.04);
  }
});
