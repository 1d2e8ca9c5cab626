/*
 * Plays a short signal of two notes for a kind of notice, one oscillator per note, all through one
 * gain and an audio context that is made on first use and then kept.
 */
import type { PluginBridge } from "../plugin-bridge.ts";

const tones: Readonly<Record<string, readonly number[]>> = {
  done: [660, 880],
  error: [440, 330],
  input: [740, 740],
  approval: [740, 740],
};

const toneSeconds = 0.12;

/** An iPhone plays the app's notice sounds itself. */
export const installNotificationSounds = (bridge: PluginBridge): void => {
  let context: AudioContext | null = null;
  bridge.addPlugin("NotificationSoundBridge", {
    play: ({ kind, volume }) => {
      // A browser plays nothing before the first touch, and complains.
      if (!navigator.userActivation?.hasBeenActive) return;
      context ??= new AudioContext();
      // A volume of 100 gives a gain of 0.25.
      const gain = new GainNode(context, { gain: Number(volume) / 400 });
      gain.connect(context.destination);
      for (const [index, frequency] of (tones[String(kind)] ?? []).entries()) {
        const tone = new OscillatorNode(context, { frequency });
        // The second note starts 0.12 s after the first, just as that one stops.
        const start = context.currentTime + index * toneSeconds;
        tone.connect(gain);
        tone.start(start);
        tone.stop(start + toneSeconds);
      }
    },
  });
};
