import { addRunningNotices } from "#engine/notices/derive-inbox-notices.ts";
import { compareInboxNotices, type InboxNotice } from "#engine/notices/inbox-notices.ts";
import { noticePreviewLength } from "#engine/notices/notice-preview.ts";
import { clipUnits } from "#engine/shared/clip-text.ts";
import type { AppState } from "#ui/store/app-state.ts";
import type { GeneratingCard } from "../../cards/generating-cards.ts";
import type { ActivityKind } from "../activity-kinds.ts";
import { allCards, unreadCards } from "../inbox/keep-inbox.ts";
import { scopeItems } from "../inbox/notice-actions.ts";

export type ActivityFilter = ActivityKind | "all";

/** A notice with what the list shows of its card. */
export interface ActivityItem extends InboxNotice {
  readonly flagged: boolean;
  /** Missing when the canvas is not listed. */
  readonly canvasTitle: string | undefined;
  readonly question: string;
}

/** The parts of the app's state that the list is made of. */
export const activityInputs = (state: AppState) => {
  const { nodes, completionSummaries, remoteActivitySummaries, canvases, currentCanvasId } = state;
  const { unreadNodeCanvasIds, settings } = state;
  return {
    nodes,
    completionSummaries,
    remoteActivitySummaries,
    canvases,
    currentCanvasId,
    unreadNodeCanvasIds,
    settings,
  };
};
type ActivityInputs = ReturnType<typeof activityInputs>;

export interface ActivitySource {
  readonly state: ActivityInputs;
  readonly notices: readonly InboxNotice[];
  readonly running: readonly GeneratingCard[];
  /** Null for all. */
  readonly canvasId: string | null;
  /** The card that the guide for newcomers speaks of. Its reply is listed in any case. */
  readonly guidedId: string | null;
  readonly isGone: (item: Pick<InboxNotice, "nodeId" | "canvasId">) => boolean;
}

/** A reply keeps its row, whatever becomes of its notice. */
export const rowKey = ({ id, kind, nodeId }: InboxNotice): string => (kind === "done" ? `done:${nodeId}` : id);

/** All that runs, is unread or is flagged, newest first. Of a running card it lists nothing else. */
export const listActivity = ({
  state,
  notices,
  running,
  canvasId,
  guidedId,
  isGone,
}: ActivitySource): readonly ActivityItem[] => {
  const cards = allCards(state);
  const titles = new Map(state.canvases.map(({ id, title }) => [id, title]));
  const flags = state.settings?.flaggedCards ?? {};
  const inScope = (card: { readonly canvasId: string }): boolean => canvasId === null || card.canvasId === canvasId;
  const listed = addRunningNotices(scopeItems(notices, canvasId), running.filter(inScope));
  const unlisted = unlistedCards(state, cards, guidedId, new Set(listed.map(({ nodeId }) => nodeId))).filter(inScope);
  return [...listed, ...unlisted]
    .filter((item) => !isGone(item))
    .sort(compareInboxNotices)
    .map((item) => ({
      ...item,
      flagged: flags[item.nodeId] === true,
      canvasTitle: titles.get(item.canvasId),
      question: item.promptPreview || clip(cards.get(item.nodeId)?.userMessage),
    }));
};

/** Flagged cards that no notice tells of, and the guided one as soon as it has its reply. */
const unlistedCards = (
  state: ActivityInputs,
  cards: ReturnType<typeof allCards>,
  guidedId: string | null,
  listedNodeIds: ReadonlySet<string>,
): readonly InboxNotice[] => {
  const { settings, currentCanvasId, nodes, remoteActivitySummaries } = state;
  const unread = unreadCards(state, cards);
  const flags = settings?.flaggedCards ?? {};
  const replyId = guidedId !== null && nodes.get(guidedId)?.status === "done" ? guidedId : null;
  const wanted = new Set(Object.keys(flags).filter((nodeId) => flags[nodeId]));
  if (replyId !== null) wanted.add(replyId);
  return [...wanted].flatMap((nodeId) => {
    const card = cards.get(nodeId);
    if (!card || listedNodeIds.has(nodeId)) return [];
    // The summaries may still have a card that the open canvas has lost.
    if (card.canvasId === currentCanvasId && !nodes.has(nodeId) && !remoteActivitySummaries.has(nodeId)) return [];
    const kind = card.status === "cancelled" || card.status === "error" ? card.status : "done";
    return {
      id: `${nodeId === replyId ? "done" : "flagged"}:${nodeId}`,
      nodeId,
      canvasId: card.canvasId,
      kind,
      receivedAt: card.createdAt ?? 0,
      read: !unread.has(nodeId),
      promptPreview: clip(card.userMessage),
      body: clip(card.assistantMessage),
    };
  });
};

const clip = (text: string | null | undefined): string => clipUnits(text ?? "", noticePreviewLength);

export const isOfKind = (item: ActivityItem, kind: ActivityKind): boolean => {
  if (kind === "running") return item.running === true;
  return kind === "flagged" ? item.flagged : !item.read;
};

/** What the user asked for. The whole texts of the cards are searched, as far as they are loaded. */
export const filterActivity = (
  items: readonly ActivityItem[],
  { query, filter, state }: { readonly query: string; readonly filter: ActivityFilter; readonly state: ActivityInputs },
): readonly ActivityItem[] => {
  const wanted = query.trim().toLocaleLowerCase();
  const kept = filter === "all" ? items : items.filter((item) => isOfKind(item, filter));
  if (!wanted) return kept;
  return kept.filter(({ nodeId, canvasTitle, promptPreview, questionPreview, body }) => {
    const card = state.nodes.get(nodeId) ?? state.completionSummaries.get(nodeId);
    const texts = [canvasTitle, promptPreview, questionPreview, body, card?.userMessage, card?.assistantMessage];
    return texts.some((text) => text?.toLocaleLowerCase().includes(wanted));
  });
};

/** The next of its kind after the place, and after the last one again from the first. */
export const nextOfKind = (
  items: readonly ActivityItem[],
  kind: ActivityKind,
  start: number,
): ActivityItem | undefined => [...items.slice(start), ...items.slice(0, start)].find((item) => isOfKind(item, kind));
