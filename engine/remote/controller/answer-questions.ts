import type { UserInputAnswers } from "#engine/notices/question-activity.ts";
import type { UploadableAttachment } from "../relay/relay-attachments.ts";
import type { ControllerState } from "./controller-state.ts";
import { command } from "./delivery/card-command.ts";
import { questions } from "./questions.ts";

/** Null skips the questions. Answers the card that goes on. */
export const answer = async (
  state: ControllerState,
  questionId: string,
  answers: UserInputAnswers | null,
  attachments?: readonly UploadableAttachment[],
): Promise<{ readonly nodeId: string }> => {
  const owner = await state.user.require();
  const set = (await questions(state)).find(({ id }) => id === questionId);
  // The computer may have closed it with an answer of which only the confirmation was lost.
  const nodeId = set?.nodeId ?? state.pending.answered(owner, questionId)?.nodeId;
  if (!nodeId) throw new Error("问题已失效 / Question no longer available");
  const { result } = await command(state, {
    owner,
    nodeId,
    action: "answer",
    fields: { questionId, answers },
    attachments: answers ? attachments : undefined,
  });
  return { nodeId: result.nodeId ?? nodeId };
};
