import { wait } from "#engine/shared/async.ts";
import type { Unsubscribe } from "#engine/shared/unsubscribe.ts";
import type { NoticeKind } from "./conversation-notice.ts";

export interface SoundOptions {
  /** 0 to 100. */
  readonly volume?: number;
  /** Asked again right before the first tone: whether the sound is still wanted. */
  readonly isWanted?: () => boolean;
  /** Where to play instead of the page's shared output. It is closed afterwards. */
  readonly openContext?: () => AudioContext;
}

type NativePlayer = (kind: NoticeKind, volume: number) => Promise<void>;

/** Plays the tones of a notice, and resolves when they have ended. Fails when the page may not sound now. */
export const playNotificationSound = async (
  kind: NoticeKind = "done",
  { volume = defaultVolume, isWanted = () => true, openContext }: SoundOptions = {},
): Promise<void> => {
  const heardVolume = Number.isFinite(volume) ? Math.min(100, Math.max(0, volume)) : defaultVolume;
  if (heardVolume === 0 || !isWanted()) return;
  if (nativePlayer && !openContext) return await nativePlayer(kind, heardVolume);

  const context = openContext?.() ?? sharedContext();
  try {
    await withinLimit(context.resume(), "Audio activation timed out");
    if (!isWanted()) return;
    if (context.state !== "running") throw new Error("Audio playback unavailable");
    await playTones(context, tones[kind] ?? tones.done, heardVolume / defaultVolume);
  } finally {
    if (openContext) await context.close().catch(() => undefined);
  }
};

/** The phone plays the sounds itself from now on; null gives them back to the page. */
export const setNativeNotificationSound = (player: NativePlayer | null): void => {
  nativePlayer = player;
};

/** A browser lets a page sound only after a touch or a key, so every one of them wakes the output for the next notice. */
export const installNotificationSoundActivation = (target: EventTarget = document): Unsubscribe => {
  const activate = (): void => {
    if (nativePlayer) return;
    try {
      const context = sharedContext();
      if (context.state !== "running") context.resume().catch(() => undefined);
    } catch {
      // A page without sound is used like any other.
    }
  };
  for (const gesture of gestures) target.addEventListener(gesture, activate, { capture: true });
  return () => {
    for (const gesture of gestures) target.removeEventListener(gesture, activate, { capture: true });
  };
};

const gestures = ["click", "touchend", "keydown"] as const;
const defaultVolume = 50;
const limitMs = 5_000;

let nativePlayer: NativePlayer | null = null;
let shared: AudioContext | null = null;

const sharedContext = (): AudioContext => {
  if (!shared || shared.state === "closed") shared = new AudioContext();
  return shared;
};

/** In Hz, one after the other. */
const tones: Readonly<Record<NoticeKind, readonly number[]>> = {
  done: [660, 880],
  cancelled: [660, 880],
  error: [440, 330],
  input: [1046.5, 784, 1046.5, 784],
  approval: [1046.5, 784, 1046.5, 784],
};

/** In seconds from the tone's start, and the gain at the default volume. */
const envelope = { spacing: 0.18, duration: 0.3, attack: 0.015, decay: 0.28, peak: 0.2, floor: 0.001 } as const;

const playTones = async (context: AudioContext, frequencies: readonly number[], scale: number): Promise<void> => {
  const start = context.currentTime;
  const end = start + (frequencies.length - 1) * envelope.spacing + envelope.duration;
  const voices = frequencies.map((frequency, index) =>
    startTone(context, frequency, start + index * envelope.spacing, scale),
  );
  try {
    const ended = new Promise<void>((done) => {
      const last = voices.at(-1);
      if (last) last.oscillator.onended = () => done();
    });
    await withinLimit(ended, "Audio playback timed out").catch((error: unknown) => {
      // The browser may forget to tell, but the output's own clock does not.
      if (context.currentTime < end) throw error;
    });
  } finally {
    for (const { oscillator, gain } of voices) {
      oscillator.onended = null;
      oscillator.stop();
      oscillator.disconnect();
      gain.disconnect();
    }
  }
};

const startTone = (context: AudioContext, frequency: number, start: number, scale: number) => {
  const oscillator = context.createOscillator();
  const gain = context.createGain();
  oscillator.type = "sine";
  oscillator.frequency.value = frequency;
  gain.gain.setValueAtTime(0, start);
  gain.gain.linearRampToValueAtTime(envelope.peak * scale, start + envelope.attack);
  gain.gain.exponentialRampToValueAtTime(envelope.floor * scale, start + envelope.decay);
  oscillator.connect(gain).connect(context.destination);
  oscillator.start(start);
  oscillator.stop(start + envelope.duration);
  return { oscillator, gain };
};

const withinLimit = async (work: Promise<void>, message: string): Promise<void> => {
  const end = new AbortController();
  const limit = wait(limitMs, end.signal).then(() => {
    throw new Error(message);
  });
  try {
    await Promise.race([work, limit]);
  } finally {
    limit.catch(() => undefined);
    end.abort();
  }
};
