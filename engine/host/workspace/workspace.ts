import type { ConversationNotice } from "#engine/notices/conversation-notice.ts";
import type { WorkspaceApi } from "../api/workspace-api.ts";
import type { WorkspaceServices } from "../services/workspace-services.ts";

/** One account's engine. Until it is told otherwise, it behaves as the one on screen, but does not sync yet. */
export interface Workspace {
  readonly api: WorkspaceApi;
  readonly services: WorkspaceServices;
  /** Whose records it holds, signed in or not; null while they are nobody's. */
  owner(): Promise<string | null>;
  /** It works as the one that the interface shows. */
  resume(): void;
  /** It syncs and raises notices while another one is on screen. */
  background(): void;
  /** It does nothing. Resolves when nothing is at work any more. */
  pause(): Promise<void>;
  /**
   * It rests for good while `forget` signs its account out: until `resume`, `background` does nothing any more. After a
   * failure it works on in the background.
   */
  retire(forget: () => Promise<void>): Promise<void>;
  /** Whether the app is in the foreground. */
  setAppActive(active: boolean): void;
  /** Opens the notice's card, once it is here. Nothing happens when the notice is out of date. */
  openNotice(notice: ConversationNotice): Promise<void>;
}
