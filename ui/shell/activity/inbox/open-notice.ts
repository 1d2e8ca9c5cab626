/*
 * Takes the user from a notice to its card and settles the notice afterwards. openNotice cancels
 * the opening before it, lets reachCard find out whether the card can be shown, and then shows it,
 * dismisses the notice of a deleted card or says that sync is not done. After each wait it checks
 * that it is still the newest opening of a live session. While it runs, `openingId` keeps
 * changeForUser from starting other changes.
 */
import { pickText } from "#engine/language/language-store.ts";
import type { ConversationNotice } from "#engine/notices/conversation-notice.ts";
import { closeModalDialogs } from "#ui/shared/dismiss/dismiss-stack.ts";
import { activityInboxStore } from "#ui/store/activity/activity-inbox-store.ts";
import { appStore, setBanner } from "#ui/store/app-store.ts";
import { markNodeRead } from "#ui/store/canvases/read-state.ts";
import { storeSession } from "#ui/store/store-session.ts";
import { adoptRemoteQueuedTurns } from "#ui/store/streaming/remote-turns.ts";
import { navigateToCard } from "../../cards/navigate-to-card.ts";
import { unfoldQuestion } from "../../questions/state/question-store.ts";
import { activityState, dropToasts } from "./activity-state.ts";
import { dismissNotices, markNoticesRead } from "./notice-actions.ts";

export type NoticeTarget = Pick<ConversationNotice, "id" | "nodeId" | "canvasId" | "kind">;

/**
 * Shared by all calls, so that each can abort the one before.
 */
let newest: AbortController | undefined;

/** Leads to the notice's card, wherever the user is. Of several that are being opened, the last one counts. */
export const openNotice = async (notice: NoticeTarget, onOpenCard: () => void): Promise<void> => {
  newest?.abort();
  const request = new AbortController();
  newest = request;
  const session = storeSession();
  const isWanted = (): boolean => !request.signal.aborted && !session.ended;
  activityState.setState({ openingId: notice.id });
  try {
    const end = await reachCard(notice, request.signal);
    if (!isWanted()) return;
    if (end === "open") await showCard(notice, onOpenCard);
    else if (end === "deleted") await dismissNotices([notice.id]);
    else if (end === "unknown") {
      setBanner(pickText("卡片尚在同步，请稍后重试。", "This card is still syncing. Please try again shortly."));
    }
    // The toast goes whatever the outcome, even "unknown" or "left"; only an error leaves it up
    // for another try.
    if (isWanted()) dropToasts(({ id }) => id === notice.id);
  } catch {
    if (isWanted()) {
      setBanner(pickText("打开通知失败，请重试。", "Could not open the notification. Please retry."));
    }
  } finally {
    // An overtaken call must not clear this: if A is opened and then B, the id is B's by the time
    // A ends.
    if (isWanted()) activityState.setState({ openingId: null });
  }
};

/** "left" when the user has gone elsewhere meanwhile, or is just deleting the card. */
const reachCard = async (
  { canvasId, nodeId }: NoticeTarget,
  signal: AbortSignal,
): Promise<"open" | "deleted" | "unknown" | "left"> => {
  if (await navigateToCard({ canvasId, nodeId }, signal)) return "open";
  // A card that is loaded and still could not be reached is not missing, so there is no need to
  // ask the engine.
  if (signal.aborted || isLoaded(nodeId)) return "left";
  if ((await api.node.deletedIds()).includes(nodeId)) return "deleted";
  // Its computer may know it before sync does.
  const { canvas } = await api.remoteAgent.card(canvasId, nodeId);
  if (signal.aborted) return "left";
  if (canvas) adoptRemoteQueuedTurns(canvasId, canvas.turns);
  const { currentCanvasId, canvases } = appStore.getState();
  // The notice's canvas exists but is not the one on screen, so the user has moved on. A canvas
  // that is not in the list yet does not count as that and may end as "unknown".
  if (currentCanvasId !== canvasId && canvases.some(({ id }) => id === canvasId)) return "left";
  if (!isLoaded(nodeId)) return "unknown";
  // A second try, now that the computer's turns may have supplied the card.
  return (await navigateToCard({ canvasId, nodeId }, signal)) ? "open" : "left";
};

const isLoaded = (nodeId: string): boolean => appStore.getState().nodes.has(nodeId);

const showCard = async ({ id, nodeId, kind }: NoticeTarget, onOpenCard: () => void): Promise<void> => {
  // Any other kind clears the focus that an earlier question may have left.
  appStore.setState({ userInputFocusId: kind === "input" ? id : null });
  unfoldQuestion();
  // A card still streaming is not marked read, as its reply is yet to be finished.
  if (appStore.getState().nodes.get(nodeId)?.status !== "streaming") markNodeRead(nodeId);
  closeModalDialogs();
  activityInboxStore.setOpen(false);
  onOpenCard();
  // Saved last, so the card is on screen without waiting for it. A failure here ends in
  // openNotice's banner.
  await markNoticesRead([id]);
};
