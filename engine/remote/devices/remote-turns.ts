import { isSameData } from "#engine/shared/plain-data.ts";
import type { NodeView } from "#engine/store/records/record-views.ts";
import type { RemoteDevice, RemoteTurn } from "./device-records.ts";
import { resolveRemoteCard } from "./resolve-card.ts";

/** A turn on a computer in short, for lists over all canvases. */
export type RemoteTurnSummary = Pick<
  NodeView,
  "id" | "canvasId" | "parentId" | "status" | "userMessage" | "assistantMessage" | "createdAt"
>;

type Summaries = ReadonlyMap<string, RemoteTurnSummary>;
type LocalCards = ReadonlyMap<string, Pick<NodeView, "status" | "createdAt">>;

/**
 * The turns of the canvases that computers report and sync has not brought yet, by card id. A finished one stays after
 * its computer has ceased to report it. Summaries without news keep their identity, and so does the whole map.
 */
export const collectRemoteTurns = (
  devices: readonly RemoteDevice[],
  canvases: readonly { readonly id: string }[],
  localCards: LocalCards,
  previous: Summaries,
  isDeleted: (card: { readonly nodeId: string; readonly canvasId: string }) => boolean,
): Summaries => {
  const now = Date.now();
  const summaries = new Map<string, RemoteTurnSummary>();
  for (const { id: canvasId } of canvases) {
    for (const id of reportedIds(devices, canvasId)) {
      if (isDeleted({ nodeId: id, canvasId })) continue;
      const turn = resolveRemoteCard(devices, canvasId, id, now).canvas?.turns.find((reported) => reported.id === id);
      const localCard = localCards.get(id);
      if (!turn || isFinished(localCard)) continue;
      const before = previous.get(id);
      const createdAt = localCard?.createdAt ?? before?.createdAt ?? turn.createdAt ?? now;
      summaries.set(id, summarize(turn, canvasId, createdAt, before));
    }
  }
  const canvasIds = new Set(canvases.map(({ id }) => id));
  for (const [id, summary] of previous) {
    const { canvasId } = summary;
    if (summaries.has(id) || !isFinished(summary) || isFinished(localCards.get(id)) || !canvasIds.has(canvasId))
      continue;
    if (!isDeleted({ nodeId: id, canvasId })) summaries.set(id, summary);
  }
  return isSameMap(summaries, previous) ? previous : summaries;
};

const reportedIds = (devices: readonly RemoteDevice[], canvasId: string): ReadonlySet<string> =>
  new Set(
    devices.flatMap(({ snapshot }) =>
      snapshot.canvases.filter(({ id }) => id === canvasId).flatMap(({ turns }) => turns.map(({ id }) => id)),
    ),
  );

const isFinished = (card: Pick<NodeView, "status"> | undefined): boolean =>
  card !== undefined && card.status !== "streaming";

const summarize = (
  { id, parentId, status, userMessage, ...turn }: RemoteTurn,
  canvasId: string,
  createdAt: number,
  before: RemoteTurnSummary | undefined,
): RemoteTurnSummary => {
  if (before?.status === "done" && status === "streaming") return before;
  const assistantMessage = withoutTornSentence(turn);
  const summary = { id, canvasId, parentId, status, userMessage, assistantMessage, createdAt };
  return before && isSameData(summary, before) ? before : summary;
};

/** Of a long answer only the end is reported, which begins in the middle of a word. */
const withoutTornSentence = ({
  assistantMessage: text,
  assistantLength = 0,
}: Pick<RemoteTurn, "assistantMessage" | "assistantLength">): string =>
  (assistantLength > text.length && /(?:[.!?]\s|[。！？\n])\s*(\S.*)/s.exec(text)?.[1]) || text;

const isSameMap = (first: Summaries, second: Summaries): boolean =>
  first.size === second.size && [...first].every(([id, summary]) => second.get(id) === summary);

/** The cards with the computers' turns laid over those that are missing or still running. */
export const overlayRemoteTurns = <Card extends Pick<NodeView, "status">>(
  cards: ReadonlyMap<string, Card>,
  turns: Summaries,
): ReadonlyMap<string, Card | RemoteTurnSummary> => {
  const overlaid = new Map<string, Card | RemoteTurnSummary>(cards);
  for (const [id, turn] of turns) if (!isFinished(cards.get(id))) overlaid.set(id, turn);
  return overlaid;
};
