/*
 * Runs the browser's side of a voice call over WebRTC: microphone out, the agent's voice into an
 * audio element, and events over a data channel. The caller sends the text of `createOffer` to the
 * other side and gives the reply to `accept`; from the connection on, the listener gets playout
 * figures until `close`. One abort signal ends the listeners and the loop, and silences late
 * failures.
 */
import { voiceFailures } from "#engine/language/failures/voice-failures.ts";
import { untilAborted, wait } from "#engine/shared/async.ts";
import { createError } from "#engine/shared/failures.ts";
import { type PlainObject, plainObjectFrom } from "#engine/shared/plain-data.ts";
import { openMicrophone, releaseMicrophone } from "../../dictation/microphone.ts";
import { type VoiceState, voiceStore } from "../../draft/voice-store.ts";
import type { PlayoutStats } from "./playout-idle-detector.ts";

/** The phone's end of the line: its microphone, and the agent's voice. */
export interface VoiceConnection {
  readonly isConnected: boolean;
  readonly isAnswered: boolean;
  /** Asks for the microphone first. */
  createOffer(): Promise<string>;
  accept(answer: string): Promise<void>;
  close(): void;
}

export interface ConnectionListener {
  readonly onConnected: () => void;
  readonly onFailure: (error: unknown) => void;
  /** What the agent's side tells beside its voice. */
  readonly onEvent: (event: PlainObject) => void;
  /** Five times a second: how each voice that comes in sounds. */
  readonly onPlayout: (voices: readonly PlayoutStats[]) => void;
}

/** Who is heard on it follows `voiceStore`. */
export const openVoiceConnection = (listener: ConnectionListener): VoiceConnection => {
  const over = new AbortController();
  const { signal } = over;
  const peer = new RTCPeerConnection();
  const speaker = new Audio();
  speaker.autoplay = true;
  const microphone = openMicrophone(() => fail(createError(voiceFailures.microphoneLost)));
  // Empty until `createOffer` has the microphone; until then `applySound` reaches only the
  // speaker.
  let tracks: readonly MediaStreamTrack[] = [];

  const fail = (error: unknown): void => {
    if (!signal.aborted) listener.onFailure(error);
  };

  // While the user dictates, both directions are silent. At the ending only the microphone is off,
  // so the last words are still heard.
  const applySound = ({ phase, muted, dictation }: VoiceState): void => {
    const isSuspended = dictation === "permission" || dictation === "recording";
    speaker.muted = isSuspended;
    for (const track of tracks) track.enabled = phase !== "ending" && !muted && !isSuspended;
  };
  const stopFollowing = voiceStore.subscribe(applySound);
  // The subscription tells only of changes, so the present state is applied once by hand.
  applySound(voiceStore.getState());

  const followState = (): void => {
    const { connectionState } = peer;
    if (connectionState === "connected") {
      listener.onConnected();
      void watchPlayout();
    } else if (connectionState !== "new" && connectionState !== "connecting") {
      fail(createError(voiceFailures.connectionEnded));
    }
  };
  const play = ({ streams: [stream], track }: RTCTrackEvent): void => {
    speaker.srcObject = stream ?? new MediaStream([track]);
    speaker.play().catch(fail);
  };
  peer.addEventListener("connectionstatechange", followState, { signal });
  peer.addEventListener("track", play, { signal });

  const watchPlayout = async (): Promise<void> => {
    while (!signal.aborted) {
      // The next reading starts 200 ms after this one is done, so slow readings do not overlap.
      const voices = await readVoices(peer);
      if (!signal.aborted && voices) listener.onPlayout(voices);
      await wait(playoutEveryMs);
    }
  };

  const hear = ({ data }: MessageEvent<unknown>): void => {
    const event = plainObjectFrom(data);
    if (event) listener.onEvent(event);
  };

  return {
    get isConnected() {
      return peer.connectionState === "connected";
    },
    // Set once an answer has been accepted; `converse` relies on it to accept only one and to poll
    // less often.
    get isAnswered() {
      return peer.remoteDescription !== null;
    },
    createOffer: async () => {
      const stream = await untilAborted(microphone, signal);
      tracks = stream.getAudioTracks();
      // The tracks are new, and the user may have muted already.
      applySound(voiceStore.getState());
      for (const track of tracks) peer.addTrack(track, stream);
      // Tracks and channel have to be there before the offer is created, since it describes both.
      peer.createDataChannel("oai-events").addEventListener("message", hear, { signal });
      // The agent's side finds the phone without its candidates, and so need not wait for them.
      await peer.setLocalDescription(await peer.createOffer());
      // The call may have been closed while the offer was made; then it must not be sent.
      signal.throwIfAborted();
      if (!peer.localDescription?.sdp) throw createError(voiceFailures.notCreated);
      return peer.localDescription.sdp;
    },
    accept: async (sdp) => {
      try {
        await peer.setRemoteDescription({ type: "answer", sdp });
      } catch {
        // The browser would quote what it cannot read.
        throw createError(voiceFailures.notCreated);
      }
    },
    close: () => {
      // Comes first, so that nothing the following steps set off is reported as a failure.
      over.abort();
      stopFollowing();
      speaker.pause();
      speaker.srcObject = null;
      releaseMicrophone(microphone);
      peer.close();
    },
  };
};

const playoutEveryMs = 200;

/** Null when the browser cannot say. */
const readVoices = async (peer: RTCPeerConnection): Promise<readonly PlayoutStats[] | null> => {
  const voices: PlayoutStats[] = [];
  try {
    const report = await peer.getStats();
    report.forEach((stats: RTCStats) => {
      if (isVoice(stats)) voices.push(stats);
    });
    return voices;
  } catch {
    // This round is skipped, whereas an empty list is passed on, and `converse` then waits for no
    // voice.
    return null;
  }
};

const isVoice = (stats: RTCStats): stats is RTCInboundRtpStreamStats =>
  stats.type === "inbound-rtp" && "kind" in stats && stats.kind === "audio";
