import { useAppStore } from "#ui/store/app-store.ts";
import { QuestionDialog } from "./dialog/question-dialog.tsx";
import { shownQuestion } from "./state/question-choice.ts";
import { useQuestionPolling } from "./state/use-question-polling.ts";

/** Asks the user, beside the open canvas, what its agents want to know. */
export const ClarificationQuestions = ({ guided = false }: { readonly guided?: boolean }) => {
  useQuestionPolling();
  const request = useAppStore(shownQuestion);
  return request && <QuestionDialog request={request} guided={guided} />;
};
