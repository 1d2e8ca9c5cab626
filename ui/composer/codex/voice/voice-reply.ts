import { voiceFailures } from "#engine/language/failures/voice-failures.ts";
import { createError } from "#engine/shared/failures.ts";
import { type Read, readRecord, readText } from "#engine/shared/read-data.ts";

/** What the computer says of a conversation. */
export interface VoiceReply {
  /** "closed" when it has ended there. */
  readonly state?: string | undefined;
  /** "responding", "idle" or another state of the agent's. */
  readonly generation?: string | undefined;
  /** Its answer to the phone's offer of a connection. */
  readonly sdp?: string | undefined;
}

const readPanel: Read<{ readonly voice: VoiceReply & { readonly error?: string | undefined } }> = readRecord(
  { voice: readRecord({}, { state: readText, error: readText, generation: readText, sdp: readText }) },
  {},
);

/** Finds it in the panel that came back. Fails when the agent cannot talk. */
export const readVoiceReply = (panel: unknown): VoiceReply => {
  const { voice } = readPanel(panel) ?? {};
  if (!voice) throw createError(voiceFailures.computerOutdated);
  if (voice.state === "error") throw voice.error ? new Error(voice.error) : createError(voiceFailures.refused);
  return voice;
};
