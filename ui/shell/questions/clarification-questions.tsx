import { useLanguage } from "#engine/language/use-language.ts";
import { useAppStore } from "#ui/store/app-store.ts";
import { lateCode, OnDemand, useFetchAhead } from "#ui/store/on-demand.tsx";
import { shownQuestion } from "./state/question-choice.ts";
import { askerNames, stateText } from "./state/question-timing.ts";
import { useQuestionPolling } from "./state/use-question-polling.ts";

export const questionDialogCode = lateCode(() => import("./dialog/question-dialog.tsx"));

/** Asks the user, beside the open canvas, what its agents want to know. */
export const ClarificationQuestions = ({ guided = false }: { readonly guided?: boolean }) => {
  useQuestionPolling();
  useFetchAhead(questionDialogCode);
  const { t } = useLanguage();
  const request = useAppStore(shownQuestion);
  return (
    <>
      {/* Screen readers tell only of what changes in a place that they know. */}
      <p className="visually-hidden" role="status">
        {request && `${askerNames[request.mode]} · ${t(...stateText(request, Date.now()))}`}
      </p>
      {request && (
        <OnDemand code={questionDialogCode}>
          {({ QuestionDialog }) => <QuestionDialog request={request} guided={guided} />}
        </OnDemand>
      )}
    </>
  );
};
