import type { UserInputAnswers } from "#engine/notices/question-activity.ts";
import type { RemoteQuestionSet } from "#engine/remote/devices/question-sets.ts";
import type { UploadableAttachment } from "#engine/remote/relay/relay-attachments.ts";
import type { WorkspaceServices } from "../../services/workspace-services.ts";

export type UserInputApi = ReturnType<typeof createUserInputApi>;

/** The questions that agents ask in the middle of their work. */
export const createUserInputApi = ({ agents, notifications }: Pick<WorkspaceServices, "agents" | "notifications">) => ({
  list: async (): Promise<readonly RemoteQuestionSet[]> => {
    const sets = await agents.questions();
    await notifications.receivePolledQuestions(sets);
    return sets;
  },

  /** Null skips the questions. Returns the card that goes on. */
  answer: (
    questionSetId: string,
    answers: UserInputAnswers | null,
    attachments?: readonly UploadableAttachment[],
  ): Promise<{ readonly nodeId: string }> => agents.answer(questionSetId, answers, attachments),
});
