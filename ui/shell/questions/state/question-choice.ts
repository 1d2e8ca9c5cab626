import { pickQuestionNotice } from "#engine/notices/question-activity.ts";
import type { AppState, UserInputRequest } from "#ui/store/app-state.ts";

/** What is asked on the open canvas, without the cards that are stopped. */
export const openCanvasQuestions = ({
  userInputRequests,
  currentCanvasId,
  stoppingNodeIds,
  nodes,
}: AppState): readonly UserInputRequest[] =>
  userInputRequests.filter(
    ({ canvasId, nodeId }) =>
      canvasId === currentCanvasId && !stoppingNodeIds.has(nodeId) && nodes.get(nodeId)?.status !== "cancelled",
  );

/** What is asked in front: one set at a time, and none under a screen that covers the canvas. */
export const shownQuestion = (state: AppState): UserInputRequest | undefined => {
  const { currentCanvasId, selectedNodeId, userInputFocusId, settingsOpen, dialog } = state;
  if (currentCanvasId === null || settingsOpen || dialog) return undefined;
  return pickQuestionNotice(openCanvasQuestions(state), currentCanvasId, selectedNodeId, userInputFocusId);
};
