import { useAppStore } from "#ui/store/app-store.ts";
import { shownQuestion } from "./question-choice.ts";
import { QuestionDialog } from "./question-dialog.tsx";
import { useQuestionPolling } from "./use-question-polling.ts";

/** Asks the user, beside the open canvas, what its agents want to know. */
export const ClarificationQuestions = ({ guided = false }: { readonly guided?: boolean }) => {
  useQuestionPolling();
  const request = useAppStore(shownQuestion);
  return request && <QuestionDialog request={request} guided={guided} />;
};
