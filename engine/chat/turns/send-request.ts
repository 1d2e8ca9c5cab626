import type { PickedAttachment } from "#engine/context/attachments/attachment-store.ts";
import type { EffortChoice } from "#engine/models/effort/effort-levels.ts";

/** A message to a model, as the interface sends it. */
export interface ChatSendRequest {
  readonly canvasId: string;
  /** The card that the message answers; null begins a conversation. */
  readonly parentId: string | null;
  readonly content: string;
  readonly providerId: string;
  readonly model: string;
  readonly attachments?: readonly PickedAttachment[] | undefined;
  /** Imported code that the canvas gets to know with this message. */
  readonly codebaseIds?: readonly string[] | undefined;
  readonly webSearch?: boolean | undefined;
  readonly responseMediaEnabled?: boolean | undefined;
  /** Decides only without `reasoningEffort`. */
  readonly thinkingEnabled?: boolean | undefined;
  readonly reasoningEffort?: EffortChoice | undefined;
}
