/*
 * Keeps conversations open between commands, so that a phone can start one, ask after it and end
 * it by the same id. Simulated troubles that need no conversation are answered before the map is
 * touched.
 */
import type { CommandPanelRequest } from "#engine/remote/commands/codex-panels.ts";
import { requireValue } from "#engine/shared/async.ts";
import type { VoiceTrouble } from "../computer-faults.ts";
import {
  openVoiceConversation,
  type VoiceCall,
  type VoiceConversation,
  type VoiceReport,
} from "./voice-conversation.ts";

/** The spoken conversations with the agents of one computer, by the ids that phones give them. */
export class VoiceConversations {
  readonly #open = new Map<string, VoiceConversation>();

  /** Answers the command "voice". */
  async do(
    { action, target = "", content, language }: CommandPanelRequest,
    call: Pick<VoiceCall, "agents" | "canvas" | "nodeId">,
    trouble: VoiceTrouble | null,
  ): Promise<{ readonly voice?: VoiceReport }> {
    if (trouble === "old") return {};
    if (trouble === "refused")
      return { voice: { state: "error", error: "此账户没有语音 / No voice for this account" } };
    if (trouble === "wordless") return { voice: { state: "error" } };
    // Enabling an id that is already open keeps its conversation and ignores the new offer.
    if (action === "enable" && !this.#open.has(target)) {
      const offer = requireValue(content, "A conversation needs an offer");
      this.#open.set(target, await openVoiceConversation({ ...call, offer, language }));
    }
    // Fetched before the deletion, or there would be nothing left to hang up.
    const conversation = this.#open.get(target);
    if (action === "disable") this.#open.delete(target);
    // A lost conversation is hung up but stays in the map, so it goes on reporting its own state
    // instead of "closed".
    if (action === "disable" || trouble === "lost") conversation?.hangUp();
    if (content === "playback-idle") conversation?.playbackEnded();
    return { voice: this.#open.get(target)?.report() ?? { state: "closed" } };
  }

  close(): void {
    for (const conversation of this.#open.values()) conversation.hangUp();
    this.#open.clear();
  }
}
