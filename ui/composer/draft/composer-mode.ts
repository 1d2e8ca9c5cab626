import type { StoreApi } from "zustand";
import type { PendingAttachment } from "#engine/host/api/data/attachment-api.ts";
import type { SendResult } from "#ui/store/sending/send-types.ts";
import type { AttachmentRules } from "./attachment-rules.ts";
import type { ExecutionMode } from "./canvas-facts.ts";

/**
 * What the shared parts ask of a mode: the rules by which it differs from the others.
 *
 * A mode is a folder beside `parts/` with one component, which gives this record and the mode's own controls to
 * `ComposerFrame`, and a line in the table of `mode-code.ts`. Drafts, files, the lock of a message on its way, the field,
 * the buttons and the soft keyboard are the same for all. `chat/` is the shortest example.
 */
export interface ComposerMode {
  readonly name: ExecutionMode;
  /**
   * Whether this draft may go out. It is asked at every key press, and again before the message leaves. That there is
   * something to send, that nothing is on its way and that the selected card has ended is looked after already.
   */
  readonly canSend: (draft: Draft) => boolean;
  /** Where `canSend` looks, beside the app's store and the draft: with a change there, the answer may be another. */
  readonly stores: readonly Pick<StoreApi<unknown>, "subscribe">[];
  /** Sends the draft that is shown, through `submitDraft`. Null when nothing went out. */
  readonly submit: () => Promise<SendResult | null>;
  readonly attachmentRules: AttachmentRules;
}

export interface Draft {
  /** As it was typed. */
  readonly text: string;
  readonly attachments: readonly PendingAttachment[];
}

export const hasContent = ({ text, attachments }: Draft): boolean => attachments.length > 0 || /\S/.test(text);
