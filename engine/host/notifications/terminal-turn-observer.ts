import type { ConversationNotice } from "#engine/notices/conversation-notice.ts";
import { noticePreview } from "#engine/notices/notice-preview.ts";
import type { RemoteDevice } from "#engine/remote/devices/device-records.ts";
import { collectRemoteTurns, type RemoteTurnSummary } from "#engine/remote/devices/remote-turns.ts";
import { resolveRemoteCard } from "#engine/remote/devices/resolve-card.ts";

/** Tells of the turns on computers that end while it looks. Of those that had ended before, the user knows. */
export class TerminalTurnObserver {
  readonly #startedAt: number;
  #previous: ReadonlyMap<string, RemoteTurnSummary> = new Map();
  /** Cards that were seen at work, or that began after the start. */
  readonly #live = new Set<string>();
  readonly #completed = new Set<string>();

  constructor(startedAt: number = Date.now()) {
    this.#startedAt = startedAt;
  }

  observe(
    devices: readonly RemoteDevice[],
    canvases: readonly { readonly id: string }[],
    deletedIds: ReadonlySet<string>,
  ): readonly ConversationNotice[] {
    const isDeleted = ({ nodeId }: { readonly nodeId: string }): boolean => deletedIds.has(nodeId);
    const turns = collectRemoteTurns(devices, canvases, new Map(), this.#previous, isDeleted);
    // Whatever has not changed since the last look has been told, or is not worth it.
    const news = [...turns.values()].filter((turn) => this.#previous.get(turn.id) !== turn);
    const notices = news.flatMap((turn) => this.#noticeOf(turn, devices) ?? []);
    this.#previous = turns;
    return notices;
  }

  #noticeOf(turn: RemoteTurnSummary, devices: readonly RemoteDevice[]): ConversationNotice | undefined {
    const { id, canvasId, status, userMessage, assistantMessage } = turn;
    const { canvas } = resolveRemoteCard(devices, canvasId, id);
    const createdAt = canvas?.turns.find((reported) => reported.id === id)?.createdAt ?? Number.NEGATIVE_INFINITY;
    if (status === "streaming" || (!this.#previous.has(id) && createdAt >= this.#startedAt)) this.#live.add(id);

    const hasEnded = status === "error" || (status === "done" && assistantMessage.trim() !== "");
    if (!hasEnded || !this.#live.has(id) || this.#completed.has(id)) return undefined;
    this.#completed.add(id);
    return {
      id: `terminal:${id}`,
      nodeId: id,
      canvasId,
      kind: status === "done" ? "done" : "error",
      originPlatform: "desktop",
      conversationMode: canvas?.engine === "claude-code" ? "chat" : "codex",
      promptPreview: noticePreview(userMessage),
      body: noticePreview(assistantMessage),
    };
  }
}
