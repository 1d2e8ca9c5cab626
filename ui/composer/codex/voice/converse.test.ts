// @vitest-environment happy-dom
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { CommandPanelRequest } from "#engine/remote/commands/codex-panels.ts";
import { stopVoice, voiceStore } from "../../draft/voice-store.ts";
import { converse } from "./converse.ts";

/** The browser's end of the connection. The other one is in the test's hands. */
class FakePeer extends EventTarget {
  /**
   * `converse` constructs the peer itself through the stubbed global, so this is how a test gets
   * hold of it.
   */
  static current: FakePeer;
  connectionState = "new";
  localDescription: { readonly sdp: string } | null = null;
  remoteDescription: unknown = null;
  readonly channel = new EventTarget();
  /**
   * Grows while the agent can be heard. When it stands still, that is silence.
   */
  energy = 0;
  readonly addTrack = vi.fn();
  constructor() {
    super();
    FakePeer.current = this;
  }
  /**
   * The same channel each time, so that `say` reaches whoever listens on it.
   */
  createDataChannel = () => this.channel;
  /**
   * This text travels as the content of the "enable" request, which is why `asked` lists "offer"
   * for it.
   */
  createOffer = async () => ({ sdp: "offer" });
  setLocalDescription = async (offer: { readonly sdp: string }) => {
    this.localDescription = offer;
  };
  /**
   * Accepts only "answer". The error repeats what it was given, and the "secret" case checks that
   * the user is told something general instead.
   */
  setRemoteDescription = vi.fn(async (answer: { readonly sdp: string }) => {
    if (answer.sdp !== "answer") throw new Error(`Cannot parse ${answer.sdp}`);
    this.remoteDescription = answer;
  });
  /**
   * Looks like the browser's report: a map of entries, here with the received audio alone.
   */
  getStats = async () => new Map([["1", { type: "inbound-rtp", kind: "audio", totalAudioEnergy: this.energy }]]);
  /**
   * Sends no event, as a real connection does not when it is closed from this side.
   */
  close = () => {
    this.connectionState = "closed";
  };
  /**
   * The state is set before the event, because listeners read it from the peer.
   */
  become(state: string): void {
    this.connectionState = state;
    this.dispatchEvent(new Event("connectionstatechange"));
  }
  say(data: string): void {
    this.channel.dispatchEvent(new MessageEvent("message", { data }));
  }
}

class FakeTrack extends EventTarget {
  enabled = true;
  readonly stop = vi.fn();
}

/**
 * Made anew for each test, so that calls of `stop` are not carried over.
 */
let track: FakeTrack;
/**
 * `allow` and `refuse` settle the request for the microphone, which stays open until a test calls
 * one of them.
 */
let allow: () => void;
let refuse: (error: Error) => void;
/** What the computer answers, by the action. Without an answer it says nothing for now. */
let computer: (request: CommandPanelRequest) => Promise<unknown>;
/**
 * Looks up `computer` at each call, so a test can change the answers in the middle of a
 * conversation.
 */
const run = vi.fn((request: CommandPanelRequest) => computer(request));
/**
 * The content goes before the action, so the "enable" request with its offer appears as "offer",
 * and `count("enable")` would find nothing.
 */
const asked = () => run.mock.calls.map(([{ action, content }]) => content ?? action);
const count = (action: string) => asked().filter((other) => other === action).length;
/**
 * Without a time it moves no clock, but still lets waiting promises go on.
 */
const pass = (milliseconds = 0) => vi.advanceTimersByTimeAsync(milliseconds);
const never = new Promise<never>(() => undefined);

beforeEach(() => {
  vi.useFakeTimers();
  vi.stubGlobal("RTCPeerConnection", FakePeer);
  track = new FakeTrack();
  const stream = { getTracks: () => [track], getAudioTracks: () => [track] };
  // One promise per test. It settles once, so an `allow` after a `refuse`, or a second `allow`,
  // has no effect.
  const opened = new Promise((done, fail) => {
    allow = () => done(stream);
    refuse = fail;
  });
  // Configurable, since each test defines it again.
  Object.defineProperty(navigator, "mediaDevices", { configurable: true, value: { getUserMedia: () => opened } });
  run.mockClear();
  // By default the conversation opens at once, and only the request that enables it gets the
  // answer to the offer.
  computer = async ({ action }) => ({ voice: { state: "open", ...(action === "enable" && { sdp: "answer" }) } });
});
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

/** Begins a conversation, and tells how it has ended. */
const begin = () => {
  // Two ways to end: `finish` lets the agent speak its last words, `stop` does not wait. The
  // conversation also goes into the store, as `stopVoice` is called without being given one.
  const conversation = { finish: new AbortController(), stop: new AbortController(), onCardCreated: undefined };
  voiceStore.setState({ conversation, phase: "connecting", muted: false, error: null });
  // Tells three cases apart: empty while it goes on, null for an end without an error, and the
  // message for a failure.
  const outcome: { ended?: unknown } = {};
  converse(conversation, run).then(
    () => Object.assign(outcome, { ended: null }),
    (error: Error) => Object.assign(outcome, { ended: error.message }),
  );
  return { ...conversation, outcome };
};
type Conversation = ReturnType<typeof begin>;

/**
 * Each step brings a new conversation to the phase it is named after. "permission" does nothing,
 * because the microphone is what a conversation waits for first.
 */
const steps = {
  permission: () => undefined,
  connecting: () => allow(),
  active: async () => {
    allow();
    await pass();
    FakePeer.current.become("connected");
  },
  // Some audio comes before the end, so that there are last words to wait for.
  ending: async ({ finish }: Conversation) => {
    await steps.active();
    FakePeer.current.say('{"type":"output_audio.delta"}');
    finish.abort();
  },
};

interface Ending {
  readonly ending: string;
  readonly in: keyof typeof steps;
  /**
   * What happens once the phase is reached. Without it, time alone has to bring the end.
   */
  readonly end?: (conversation: Conversation) => unknown;
  /**
   * Replaces the computer's answers from the beginning, before the conversation starts.
   */
  readonly answer?: typeof computer;
  readonly afterMs?: number;
  /** What the user is told. */
  readonly told?: string;
}

/**
 * Without an argument the answer has no voice in it, which is how an older computer is told from
 * one that fails.
 */
const saying = (voice?: object) => async () => ({ voice });
const endings: readonly Ending[] = [
  { ending: "a refused microphone", in: "permission", end: () => refuse(new Error("Denied")), told: "Denied" },
  { ending: "no permission in a minute", in: "permission", afterMs: 60_000, told: "Voice connection timed out." },
  { ending: "an end before the permission", in: "permission", end: ({ finish }) => finish.abort() },
  { ending: "a stop before the permission", in: "permission", end: stopVoice },
  {
    ending: "an older computer",
    in: "connecting",
    answer: saying(),
    told: "Update the execution computer to support voice.",
  },
  {
    ending: "a Codex that cannot talk",
    in: "connecting",
    answer: saying({ state: "error" }),
    told: "Voice unavailable for this Codex account or version.",
  },
  {
    ending: "a Codex that says why",
    in: "connecting",
    answer: saying({ state: "error", error: "No credit" }),
    told: "No credit",
  },
  {
    ending: "an answer that is none",
    in: "connecting",
    answer: saying({ sdp: "secret" }),
    told: "Unable to create a voice connection.",
  },
  { ending: "no connection in a minute", in: "connecting", afterMs: 60_000, told: "Voice connection timed out." },
  { ending: "an end before the connection", in: "connecting", end: ({ finish }) => finish.abort() },
  {
    ending: "a computer out of reach",
    in: "active",
    afterMs: 2_000,
    told: "Offline",
    // The answers change only once the conversation is active, so the next read is the one that
    // fails. Two seconds are enough to reach it.
    end: () => {
      computer = () => Promise.reject(new Error("Offline"));
    },
  },
  {
    ending: "a relay out of reach",
    in: "active",
    afterMs: 2_000,
    told: "Voice connection ended.",
    // Recognized by its name, this error is not shown in its own words: the user reads that the
    // connection ended, not "Retry the operation".
    end: () => {
      const error = Object.assign(new Error("Retry the operation"), { name: "RemoteAgentConnectionError" });
      computer = () => Promise.reject(error);
    },
  },
  {
    ending: "the computer's end",
    in: "active",
    afterMs: 2_000,
    // An end that the computer reports is no failure, so the user is told nothing.
    end: () => {
      computer = saying({ state: "closed" });
    },
  },
  {
    ending: "a headset pulled out",
    in: "active",
    told: "Microphone disconnected.",
    end: () => track.dispatchEvent(new Event("ended")),
  },
  { ending: "a stop", in: "active", end: stopVoice },
  { ending: "a stop during the last words", in: "ending", end: stopVoice },
  ...(["connecting", "active", "ending"] as const).map((phase) => ({
    ending: `a line that breaks while ${phase}`,
    in: phase,
    told: "Voice connection ended.",
    // The same break in three phases, as the line is watched from the first connecting to the last
    // words.
    end: () => FakePeer.current.become("disconnected"),
  })),
];

test.each(endings)("$ending: the microphone is released, and the computer is told", async (given) => {
  computer = given.answer ?? computer;
  const conversation = begin();
  await steps[given.in](conversation);
  await pass();
  // Text that is not JSON must neither end the conversation nor change how it ends.
  FakePeer.current.say("no event");
  await given.end?.(conversation);
  await pass(given.afterMs);
  expect(conversation.outcome.ended).toBe(given.told ?? null);
  expect(FakePeer.current.connectionState).toBe("closed");
  // Before the permission the computer has not been asked for anything, so there is nothing to
  // disable. After that it is told exactly once.
  expect(count("disable")).toBe(given.in === "permission" ? 0 : 1);
  // Given after the end, the microphone must go off again at once.
  allow();
  // Two more minutes must bring no further request, which shows that the reading and the time
  // limits have stopped too.
  const { length } = asked();
  await pass(120_000);
  // A refused microphone was never opened, so it has no track to stop.
  if (given.told !== "Denied") expect(track.stop).toHaveBeenCalledOnce();
  expect(asked()).toHaveLength(length);
});

test("a computer that begins only after the end is told again", async () => {
  let answer: (panel: unknown) => void = () => undefined;
  // Holds back the answer to "enable" until the test gives it, and leaves all else unanswered, the
  // first "disable" included.
  computer = ({ action }) => (action === "enable" ? new Promise((done) => (answer = done)) : never);
  begin();
  await steps.connecting();
  await pass();
  stopVoice();
  await pass();
  expect(count("disable")).toBe(1);
  // The computer opens the conversation after it was told to end it. Without a second "disable" it
  // would go on there with nobody listening.
  answer({ voice: { state: "open" } });
  await pass();
  expect(count("disable")).toBe(2);
});

test("the computer is asked every second until it answers, and then every other one", async () => {
  computer = saying({ state: "connecting" });
  begin();
  await steps.connecting();
  // Reads fall at one and two seconds, after the offer at the start.
  await pass(2_500);
  expect(asked()).toEqual(["offer", "read", "read"]);
  computer = saying({ state: "open", sdp: "answer" });
  // The read at three seconds gets the answer, and the next come at five and seven: two and three
  // make five.
  await pass(5_000);
  expect(count("read")).toBe(5);
  // Every later read repeats the description, but it may be applied only once.
  expect(FakePeer.current.setRemoteDescription).toHaveBeenCalledOnce();
});

test("whoever ends a conversation is heard no more, and still hears the agent's last words", async () => {
  const { finish, outcome } = begin();
  await steps.active();
  // As long as this runs, the agent is heard.
  const speak = setInterval(() => {
    FakePeer.current.energy += 1;
  }, 100);
  FakePeer.current.say('{"type":"output_audio.delta"}');
  expect([voiceStore.getState().phase, track.enabled]).toEqual(["active", true]);
  finish.abort();
  // Ten seconds later the conversation is still ending because the audio goes on, while the
  // microphone went off.
  await pass(10_000);
  expect([voiceStore.getState().phase, track.enabled, outcome]).toEqual(["ending", false, {}]);
  // The turn is complete, but its sound is still playing, so three more seconds do not end it
  // either.
  FakePeer.current.say('{"type":"turn.done","turn":{"role":"assistant"}}');
  await pass(3_000);
  expect(outcome).toEqual({});
  // From here the energy stands still. After 0.9 seconds that is not yet taken for the end, after
  // 1.4 it is, so a short pause in speech cuts nothing off.
  clearInterval(speak);
  await pass(900);
  expect(outcome).toEqual({});
  await pass(500);
  expect(outcome).toEqual({ ended: null });
});

test("the computer hears when all is quiet again, and a mute or a dictation keeps the user's words from it", async () => {
  begin();
  await steps.active();
  FakePeer.current.say('{"type":"turn.done","turn":{"role":"assistant"}}');
  // Long enough for the silence to be noticed, and it is reported once, not again for each moment
  // that stays quiet.
  await pass(3_000);
  expect(count("playback-idle")).toBe(1);
  // Reads the track right after the change, so it has to follow the store without delay.
  const enabled = (state: object): boolean => {
    voiceStore.setState(state);
    return track.enabled;
  };
  // The changes add up in the store. The mute is lifted before the dictation begins, so the third
  // false comes from the dictation alone.
  expect([{ muted: true }, { muted: false }, { dictation: "recording" }, { dictation: "idle" }].map(enabled)).toEqual([
    false,
    true,
    false,
    true,
  ]);
});
