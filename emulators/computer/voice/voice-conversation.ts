import { once } from "node:events";
import { languagePicker } from "#engine/remote/commands/panel-labels.ts";
import { wait } from "#engine/shared/async.ts";
import { messageOf } from "#engine/shared/errors.ts";
import { newId } from "#engine/shared/identifiers.ts";
import type { Language } from "#engine/shared/language-choice.ts";
import type { AgentCanvas, Agents } from "../agents/agents.ts";
import { SpeechDetector } from "./speech-detector.ts";
import { sampleRate } from "./telephone-sound.ts";
import { openVoicePeer } from "./voice-peer.ts";

export interface VoiceCall {
  /** The phone's, as SDP. */
  readonly offer: string;
  readonly agents: Agents;
  readonly canvas: AgentCanvas;
  /** The card to go on from; null for a new session. */
  readonly nodeId: string | null;
  readonly language?: Language | undefined;
}

export interface VoiceConversation {
  /** What the phone is told when it asks. */
  report(): VoiceReport;
  /** The phone has played all that it got. */
  playbackEnded(): void;
  /** Ends the connection. An agent that is at work finishes its card. */
  hangUp(): void;
}

export interface VoiceReport {
  readonly state: "listening" | "working" | "speaking" | "error" | "closed";
  readonly generation?: "responding" | "idle";
  readonly error?: string;
  readonly sdp?: string;
}

const longestPlaybackMs = 5_000;

/**
 * Someone speaks, an agent works on a new card, and then answers with some tones; and so on, each card below the last.
 * Words are not understood: the card tells for how long someone spoke. Nor does the agent listen while it is busy.
 */
export const openVoiceConversation = async (call: VoiceCall): Promise<VoiceConversation> => {
  const { agents, canvas, language } = call;
  const speech = new SpeechDetector();
  let parentId = call.nodeId;
  let now: VoiceReport = { state: "listening", generation: "idle" };
  let playback = Promise.withResolvers<void>();

  const peer = await openVoicePeer(call.offer, (loudness) => {
    if (now.state !== "listening") return;
    const heard = speech.hear(loudness);
    if (heard === "started") peer.tell({ type: "input_audio_buffer.speech_started" });
    if (typeof heard !== "number") return;
    answer(heard).catch((error: unknown) => {
      now = { state: "error", error: messageOf(error) };
    });
  });

  const answer = async (seconds: number): Promise<void> => {
    now = { state: "working", generation: "responding" };
    const response_id = newId();
    peer.tell({ type: "input_audio_buffer.speech_stopped" });
    peer.tell({ type: "input_audio_buffer.committed" });
    peer.tell({ type: "turn.done", turn: { role: "user" } });
    peer.tell({ type: "response.created", response: { id: response_id } });

    const turn = await agents.begin(canvas, parentId, { text: describeSpeech(seconds, language) });
    parentId = turn.id;
    await once(turn.stop.signal, "abort");

    const hasSound = turn.status === "done";
    const content = hasSound ? [{ type: "output_audio" }] : [];
    playback = Promise.withResolvers();
    now = { state: "speaking", generation: "responding" };
    if (hasSound) {
      peer.tell({ type: "output_audio_buffer.started", response_id });
      peer.tell({ type: "output_audio.delta" });
    }
    peer.tell({ type: "response.done", response: { id: response_id, output: [{ content }] } });
    peer.tell({ type: "turn.done", turn: { role: "assistant" } });
    if (hasSound) await peer.play(tones);
    peer.tell({ type: "output_audio_buffer.stopped", response_id });

    // The phone says so only once it knows that no more will come.
    now = { state: "speaking", generation: "idle" };
    await Promise.race([playback.promise, wait(longestPlaybackMs, peer.ended).catch(() => undefined)]);
    now = { state: "listening", generation: "idle" };
  };

  return {
    report: () => ({ ...now, sdp: peer.answer }),
    playbackEnded: () => playback.resolve(),
    hangUp: () => peer.close(),
  };
};

const describeSpeech = (seconds: number, language: Language | undefined): string =>
  languagePicker(language)(
    `（说了 ${seconds.toFixed(1)} 秒。模拟的 Agent 听得到声音，听不懂话。）`,
    `(Spoken for ${seconds.toFixed(1)} s. An emulated agent hears a voice, but no words.)`,
  );

const toneSeconds = 0.5;

/** In Hz. Each swells and fades, so that it does not click. */
const tones = [523, 659, 784, 1_047].flatMap((pitch) =>
  Array.from({ length: toneSeconds * sampleRate }, (_, index) => {
    const second = index / sampleRate;
    return 0.3 * Math.sin((Math.PI * second) / toneSeconds) * Math.sin(2 * Math.PI * pitch * second);
  }),
);
