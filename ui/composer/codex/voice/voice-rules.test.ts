/*
 * Replays scripted conversations through the playback tracker and compares a whole list of busy
 * flags, one for each step, so that a wrong flag halfway shows as well as a wrong end. A step
 * reaches the tracker by one of three ways: the word "silence" as drained, an object with a host
 * as hostGeneration, and the rest as an event. The last test feeds sound statistics with made-up
 * times to the idle detector, which remembers earlier samples, so its calls must keep their order.
 */
import { expect, test } from "vitest";
import { PlayoutIdleDetector } from "./playout-idle-detector.ts";
import { VoicePlaybackTracker } from "./voice-playback-tracker.ts";

type Step = string | Readonly<Record<string, unknown>>;

const response = (type: string) => ({ type, response_id: "1" });
/**
 * The id stands inside the response here, while the other events carry it as response_id. Both
 * must be "1", or the tracker would follow two responses.
 */
const done = (kind: string) => ({
  type: "response.done",
  response: { id: "1", output: [{ content: [{ type: kind }] }] },
});

/** What happens, and whether the agent is busy after it. */
const conversations: Readonly<Record<string, readonly (readonly [Step, busy: boolean])[]>> = {
  "a question, its answer in turns, and the silence after it": [
    ["input_transcript.added", true],
    ["output_audio.delta", true],
    ["silence", true],
    [{ type: "turn.done", turn: { role: "assistant" } }, true],
    ["silence", false],
  ],
  "a question that the computer lets pass": [
    [{ type: "turn.done", turn: { role: "user" } }, true],
    ["silence", true],
    [{ host: "responding" }, true],
    [{ host: "idle" }, false],
  ],
  "a cough": [
    ["input_audio_buffer.speech_started", true],
    ["input_audio_buffer.cleared", false],
  ],
  "a response that is heard to its end": [
    [response("response.created"), true],
    [response("output_audio_buffer.started"), true],
    [done("output_audio"), true],
    ["silence", true],
    [response("output_audio_buffer.stopped"), false],
  ],
  "a response that was heard before it was done": [
    [response("output_audio_buffer.started"), true],
    [response("output_audio_buffer.cleared"), true],
    [done("audio"), false],
  ],
  "a response without a word": [
    [response("response.created"), true],
    [done("function_call"), false],
  ],
  nonsense: [
    [{ type: "response.done", response: [] }, false],
    [{ type: 7, turn: "assistant" }, false],
  ],
};

test.each(Object.entries(conversations))("%s", (_, steps) => {
  const tracker = new VoicePlaybackTracker();
  const busy = steps.map(([step]) => {
    // This must come before the check for other strings, which would send "silence" as the type of
    // an event.
    if (step === "silence") tracker.drained();
    else if (typeof step === "string") tracker.event({ type: step });
    else if (typeof step.host === "string") tracker.hostGeneration(step.host);
    else tracker.event(step);
    return tracker.busy;
  });
  expect(busy).toEqual(steps.map(([, expected]) => expected));
});

test("a voice has ended after a second of silence and what the buffer holds back", () => {
  const playout = new PlayoutIdleDetector();
  // The buffer holds back 5 / 10 = 0.5 seconds. The energy last grows at second 1, so the voice
  // has ended at 1 + 1 + 0.5 = 2.5 and not yet at 2.4.
  const idleAt = (seconds: number, totalAudioEnergy: number, audioLevel = 0) =>
    playout.sample(
      { totalAudioEnergy, audioLevel, jitterBufferDelay: 5, jitterBufferEmittedCount: 10 },
      seconds * 1_000,
    );
  expect([idleAt(0, 1), idleAt(1, 2), idleAt(2.4, 2), idleAt(2.5, 2), idleAt(3, 2, 0.1)]).toEqual([
    false,
    false,
    false,
    true,
    false,
  ]);
  // The level of 0.1 at second 3 counted as sound although the energy stood still, so the wait of
  // 1.5 seconds starts there.
  expect([idleAt(4.4, 2), idleAt(4.5, 2)]).toEqual([false, true]);
  playout.reset();
  expect([idleAt(5, 2), idleAt(6.5, 2), playout.sample({}, 9_000)]).toEqual([false, true, false]);
});
