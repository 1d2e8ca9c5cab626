/*
 * Drives a live session from both ends without a device or a network. The mocked captureSpeech
 * hands over the listener through which the tests speak, and FakeSocket takes the place of
 * WebSocket and notes the type of each message sent. Timers are fake: pass moves the clock to a
 * time limit and also lets pending promises run. Since the socket is created only once the
 * credentials have resolved, pass(0) has to come before a test uses it. All that the session
 * reports lands in told, in order.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { dictationFailures } from "#engine/language/failures/dictation-failures.ts";
import { failureText } from "#engine/shared/failures.ts";
import { captureSpeech, type SpeechListener } from "./capture-speech.ts";
import { startLiveDictation } from "./live-dictation.ts";

vi.mock(import("./capture-speech.ts"));

/** The service's end of the socket. */
class FakeSocket extends EventTarget {
  static readonly OPEN = 1;
  static current: FakeSocket;
  readyState = 0;
  bufferedAmount = 0;
  readonly sent: string[] = [];
  constructor() {
    super();
    FakeSocket.current = this;
  }
  send(text: string): void {
    this.sent.push(JSON.parse(text).type);
  }
  close(): void {
    // Fires no close event; the case of a lost connection dispatches its own.
    this.readyState = 3;
  }
  open(): void {
    this.readyState = FakeSocket.OPEN;
    this.dispatchEvent(new Event("open"));
  }
  say(message: object): void {
    this.dispatchEvent(messageOf(message));
  }
}

const messageOf = (message: object): Event => new MessageEvent("message", { data: JSON.stringify(message) });

const transcription = "conversation.item.input_audio_transcription";
const credentials = {
  url: "wss://speech.example.com",
  configure: false,
  authentication: { token: "secret-token", client: "client", version: "1" },
} as const;

let speech: SpeechListener;
const told = vi.fn();
const count = (type: string) => FakeSocket.current.sent.filter((sent) => sent === type).length;
const pass = (milliseconds: number) => vi.advanceTimersByTimeAsync(milliseconds);
const speak = (seconds: number) => {
  // 4,800 bytes are 2,400 samples, a tenth of a second, so speak(1) makes ten calls and, once the
  // service is ready, ten append messages.
  for (let tenth = 0; tenth < seconds * 10; tenth += 1) speech.onAudio(new Uint8Array(4_800));
};

beforeEach(() => {
  vi.useFakeTimers();
  vi.stubGlobal("WebSocket", FakeSocket);
  vi.spyOn(console, "info").mockReturnValue();
  told.mockClear();
  vi.mocked(captureSpeech).mockImplementation((_microphone, listener, finish) => {
    speech = listener;
    // Capturing ends only when the session aborts its finish signal, and it is this end that lets
    // the commit go out.
    return new Promise((done) => finish.addEventListener("abort", () => done()));
  });
});
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
  vi.restoreAllMocks();
});

const start = (given: Promise<typeof credentials> = Promise.resolve(credentials)) =>
  startLiveDictation(new Promise(() => undefined), given, {
    onText: (text, isFinal) => told(text, isFinal),
    onError: (error) => told(error instanceof Error ? error.message : error),
    onCapturing: () => told("capturing"),
  });
/**
 * The order matters: pass(0) brings the socket into being, ready lets audio through, and
 * onCapturing stops the time limit for the microphone.
 */
const startReady = async () => {
  const session = start();
  await pass(0);
  FakeSocket.current.open();
  FakeSocket.current.say({ type: "ready" });
  speech.onCapturing();
  return session;
};

test("at two minutes the recording ends by itself, and its text comes", async () => {
  await startReady();
  speak(125);
  await pass(0);
  // 120 seconds make 1,200 messages. The last 50 calls are left out, and the full count makes the
  // session finish by itself.
  expect([count("input_audio_buffer.append"), count("input_audio_buffer.commit")]).toEqual([1_200, 1]);
  FakeSocket.current.say({ type: `${transcription}.completed`, transcript: "All of it" });
  // Long enough for any time limit still running to show up as a further call.
  await pass(200_000);
  expect(told.mock.calls).toEqual([["capturing"], ["All of it", true]]);
});

test("what is said before the service is ready waits, and a final text before the end counts for nothing", async () => {
  const session = start();
  await pass(0);
  speak(1);
  session.finish();
  FakeSocket.current.open();
  FakeSocket.current.say({ type: `${transcription}.completed`, transcript: "Too early" });
  expect(FakeSocket.current.sent).toEqual(["authenticate"]);
  // Lets the end of the capture arrive, so that ready then sends the ten waiting pieces and the
  // commit in one go.
  await pass(0);
  FakeSocket.current.say({ type: "ready" });
  expect([count("input_audio_buffer.append"), count("input_audio_buffer.commit")]).toEqual([10, 1]);
  expect(told).not.toHaveBeenCalled();
  await pass(10_000);
  expect(told.mock.calls).toEqual([[failureText(dictationFailures.liveCommitTimedOut)]]);
});

type Failure = keyof typeof dictationFailures;
const never = new Promise<never>(() => undefined);
const socket = (): FakeSocket => FakeSocket.current;
type Case = readonly [Failure, happen: () => unknown, afterMs: number];
const failures: readonly Case[] = [
  ["credentialTimedOut", () => start(never), 10_000],
  ["socketTimedOut", () => start(), 10_000],
  [
    "sessionTimedOut",
    async () => {
      start();
      await pass(0);
      socket().open();
    },
    10_000,
  ],
  [
    "microphoneTimedOut",
    async () => {
      start();
      await pass(0);
      socket().open();
      // Ready exchanges the 10-second step limit for the 130 seconds of a session, so the
      // microphone's own 30 seconds run out first.
      socket().say({ type: "ready" });
    },
    30_000,
  ],
  ["liveTooShort", async () => (await startReady()).finish(), 0],
];
const messages: readonly (readonly [Failure, Event])[] = [
  ["liveConnectionLost", new Event("close")],
  ["liveConnectionFailed", new Event("error")],
  ["liveServiceFailed", messageOf({ type: "error" })],
  ["liveMessageInvalid", new MessageEvent("message", { data: "{" })],
  ["transcriptTooLarge", messageOf({ type: `${transcription}.delta`, delta: "a".repeat(100_001) })],
];

const afterMessages = messages.map(
  ([failure, event]): Case => [failure, async () => (await startReady()) && socket().dispatchEvent(event), 0],
);

test.each([...failures, ...afterMessages])(
  "%s ends the session with one error and nothing after it",
  async (failure, happen, afterMs) => {
    await happen();
    await pass(afterMs);
    const errors = () => told.mock.calls.flat().filter((heard) => heard !== "capturing");
    expect(errors()).toEqual([dictationFailures[failure][0]]);
    // By now the session has removed its socket listeners and cleared its timers, so neither a
    // late message nor more time may add an error.
    FakeSocket.current?.say({ type: `${transcription}.delta`, delta: "Late" });
    await pass(200_000);
    expect(errors()).toHaveLength(1);
    expect(JSON.stringify(vi.mocked(console.info).mock.calls)).not.toContain("secret-token");
  },
);

test("audio that cannot leave ends the session before it fills the memory", async () => {
  start();
  await pass(0);
  // Ten seconds are 480,000 bytes, exactly what may wait while the service is not ready. The next
  // tenth is too much, and the error comes straight out of onAudio.
  speak(10);
  expect(() => speak(0.1)).toThrow(failureText(dictationFailures.liveAudioStuck));
  await startReady();
  // One byte above what the socket may hold back. The session is ready here, so the audio gets as
  // far as this second limit.
  FakeSocket.current.bufferedAmount = 256_001;
  expect(() => speak(0.1)).toThrow(failureText(dictationFailures.liveNetworkSlow));
});
