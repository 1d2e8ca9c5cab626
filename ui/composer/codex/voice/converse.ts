import { voiceFailures } from "#engine/language/failures/voice-failures.ts";
import type { CommandPanelRequest } from "#engine/remote/commands/codex-panels.ts";
import type { RemoteAgentConnectionError } from "#engine/remote/relay/relay-errors.ts";
import { createSerialQueue } from "#engine/shared/async.ts";
import { createError } from "#engine/shared/failures.ts";
import { newId } from "#engine/shared/identifiers.ts";
import { reportVoiceError, type VoiceConversation, voiceStore } from "../../draft/voice-store.ts";
import type { RunCodexPanel } from "../commands/selected-codex.ts";
import { PlayoutIdleDetector } from "./playout-idle-detector.ts";
import { openVoiceConnection } from "./voice-connection.ts";
import { VoicePlaybackTracker } from "./voice-playback-tracker.ts";
import { readVoiceReply } from "./voice-reply.ts";

/**
 * Connects the user with the Codex to which `run` leads, until one of them has ended the conversation. Fails with what the
 * user is to be told. However it ends, the microphone is released, and the computer is told.
 */
export const converse = ({ finish, stop }: VoiceConversation, run: RunCodexPanel): Promise<void> =>
  new Promise((done, fail) => {
    // A page that did not come over a safe connection has no media devices.
    if (!("mediaDevices" in navigator && "RTCPeerConnection" in window)) throw createError(voiceFailures.unsupported);
    const target = newId();
    const tracker = new VoicePlaybackTracker();
    const playout = new PlayoutIdleDetector();
    const reports = createSerialQueue();
    const over = new AbortController();
    const { signal } = over;
    let isOffered = false;
    /** The computer does not know yet that nobody speaks or is spoken to any more. */
    let hadActivity = false;
    /** The computer has answered since the user has said all. */
    let isEndConfirmed = false;
    let pollTimer: ReturnType<typeof setTimeout> | undefined;

    const ask = (request: VoiceRequest, until?: AbortSignal): Promise<unknown> =>
      run({ command: "voice", target, ...request }, until).catch((error: unknown) => {
        throw isOutOfReach(error) ? createError(voiceFailures.connectionEnded) : error;
      });
    /** Whatever the computer says to that, nobody listens any more. */
    const hangUp = (): void => void ask({ action: "disable" }).catch(() => undefined);

    const close = (): void => {
      if (signal.aborted) return;
      over.abort();
      clearTimeout(deadline);
      clearTimeout(pollTimer);
      connection.close();
      if (isOffered) hangUp();
      done();
    };
    const closeFor = (error: unknown): void => {
      if (signal.aborted) return;
      fail(error);
      close();
    };

    const connection = openVoiceConnection({
      onConnected: () => {
        clearTimeout(deadline);
        voiceStore.setState({ phase: "active" });
      },
      onFailure: closeFor,
      onEvent: (event) => {
        tracker.event(event);
        hadActivity ||= tracker.busy;
        if (soundEvents.has(event.type)) playout.reset();
      },
      onPlayout: (voices) => {
        const samples = voices.map((voice) => playout.sample(voice, performance.now()));
        // Where no voice comes in, none is waited for.
        if (samples.at(-1) === false) return;
        tracker.drained();
        if (tracker.busy) return;
        if (hadActivity) reportQuiet();
        hadActivity = false;
        if (isEndConfirmed) close();
      },
    });
    const deadline = setTimeout(() => closeFor(createError(voiceFailures.connectionTimedOut)), connectMs);

    const start = async (): Promise<void> => {
      const content = await connection.createOffer();
      isOffered = true;
      const panel = await ask({ action: "enable", content, revision: "playback-v1" });
      // The computer may have begun only after it was told to end.
      if (signal.aborted) hangUp();
      else await take(panel, false);
    };

    const poll = async (): Promise<void> => {
      clearTimeout(pollTimer);
      const isEnding = finish.signal.aborted;
      try {
        await take(await ask({ action: "read" }, signal), isEnding);
      } catch (error) {
        closeFor(error);
      }
    };

    const take = async (panel: unknown, confirmsEnd: boolean): Promise<void> => {
      if (signal.aborted) return;
      const { state, generation, sdp } = readVoiceReply(panel);
      if (state === "closed") return close();
      if (generation !== undefined) tracker.hostGeneration(generation);
      hadActivity ||= generation === "responding";
      isEndConfirmed ||= confirmsEnd;
      if (sdp && !connection.isAnswered) await connection.accept(sdp);
      if (signal.aborted) return;
      clearTimeout(pollTimer);
      const resting = connection.isAnswered ? answeredPollMs : connectingPollMs;
      pollTimer = setTimeout(poll, finish.signal.aborted ? endingPollMs : resting);
    };

    const reportQuiet = (): void => {
      const report = reports(async () => signal.aborted || ask({ action: "read", content: "playback-idle" }, signal));
      report.catch((error) => signal.aborted || reportVoiceError(error));
    };

    const sayLastWords = (): void => {
      playout.reset();
      voiceStore.setState({ phase: "ending" });
      void poll();
    };

    finish.signal.addEventListener("abort", () => (connection.isConnected ? sayLastWords() : close()), { signal });
    stop.signal.addEventListener("abort", close, { signal });
    start().catch(closeFor);
  });

type VoiceRequest = Pick<CommandPanelRequest, "action" | "content" | "revision">;

/** The relay did not answer. What it says to that is about messages, which can be sent again. */
const isOutOfReach = (error: unknown): boolean =>
  error instanceof Error && error.name === ("RemoteAgentConnectionError" satisfies RemoteAgentConnectionError["name"]);

/** From the press to the connection, with the user's permission for the microphone. */
const connectMs = 60_000;
const connectingPollMs = 1_000;
const answeredPollMs = 2_000;
const endingPollMs = 500;

/** After these the agent's voice is still to come. */
const soundEvents: ReadonlySet<unknown> = new Set(["output_transcript.added", "output_audio.delta", "turn.done"]);
