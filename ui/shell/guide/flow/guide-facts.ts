/*
 * Boils the app state down to a few plain facts about the guide's cards: whether the tour has been
 * left, how the awaited answer stands and whether both branches exist. Nothing is stored or
 * changed here. The caller passes the state together with the cards noted so far, and gets the
 * facts from which the scene and the next stage are worked out.
 */
import type { AppState, Card } from "#ui/store/app-state.ts";
import { hiddenByPendingDeletes } from "#ui/store/cards/staged-subtrees.ts";
import type { GuideScene } from "../guide-scene.ts";

/** What the store says of the guide's cards. Plain values, so that two moments can be compared. */
export interface GuideFacts extends Pick<GuideScene, "paused" | "questionPending"> {
  readonly firstCardSelected: boolean;
  readonly firstCardUnread: boolean;
  /** How the answer stands that the guide waits for. */
  readonly answer: Card["status"] | undefined;
  readonly hasTwoBranches: boolean;
}

type GuideCards = Pick<GuideScene, "stage" | "startCard" | "followupCard" | "branchCard">;

export const readGuideFacts = (state: AppState, cards: GuideCards): GuideFacts => {
  const { nodes, selectedNodeId, unreadNodeCanvasIds } = state;
  const { startCard, followupCard, branchCard } = cards;
  const firstId = startCard?.nodeId ?? "";
  // A card that is not set or no longer in the store becomes undefined and fails the parent check
  // below. Both nodes come from the same map, so one card noted twice is the same object and does
  // not count as two branches.
  const branches = [followupCard, branchCard].map((card) => nodes.get(card?.nodeId ?? ""));
  return {
    paused: hasLeftTheWay(state, cards),
    questionPending: isAsked(state),
    firstCardSelected: selectedNodeId === firstId,
    firstCardUnread: unreadNodeCanvasIds.has(firstId),
    answer: nodes.get(watchedCardOf(cards)?.nodeId ?? "")?.status,
    hasTwoBranches: branches.every((branch) => branch?.parentId === firstId) && branches[0] !== branches[1],
  };
};

/**
 * "fork-wait" watches the follow-up, "branch-wait" the second branch, any other stage the first
 * card.
 */
export const watchedCardOf = ({ stage, startCard, followupCard, branchCard }: GuideCards): GuideScene["startCard"] => {
  if (stage === "fork-wait") return followupCard;
  return stage === "branch-wait" ? branchCard : startCard;
};

/** Another canvas is open than the guide's, or one of its cards is gone. */
const hasLeftTheWay = (state: AppState, { startCard, followupCard, branchCard }: GuideCards): boolean => {
  const { nodes, currentCanvasId, pendingNodeDeletes } = state;
  // It begins on a new canvas.
  if (!startCard) return nodes.size > 0;
  // A card whose deletion can still be undone remains in nodes, so it has to be looked up here as
  // well. Undoing the deletion ends the pause.
  const hidden = hiddenByPendingDeletes(nodes, currentCanvasId, pendingNodeDeletes);
  const isGone = (id: string): boolean => !nodes.has(id) || hidden.has(id);
  // Cards not yet noted are skipped: before the follow-up is sent, its absence is no reason to
  // pause.
  return (
    startCard.canvasId !== currentCanvasId ||
    [startCard, followupCard, branchCard].some((card) => card && isGone(card.nodeId))
  );
};

/**
 * True while a question on the open canvas still needs the user. A request can remain "pending"
 * after its card was stopped, so cards that are stopping or cancelled are left out.
 */
const isAsked = ({ userInputRequests, currentCanvasId, nodes, stoppingNodeIds }: AppState): boolean =>
  userInputRequests.some(
    ({ canvasId, nodeId, status }) =>
      canvasId === currentCanvasId &&
      status !== "answered" &&
      status !== "skipped" &&
      !stoppingNodeIds.has(nodeId) &&
      nodes.get(nodeId)?.status !== "cancelled",
  );
