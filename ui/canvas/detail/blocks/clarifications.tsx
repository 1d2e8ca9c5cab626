/*
 * Shows the answered questions of one card, gathered from the inbox in the settings and from the
 * live activity store. Notices with the same id are merged into one before they are judged, so a
 * question known to both lists appears once. With nothing answered here the section is left out.
 */
import { useMemo } from "react";
import { useStore } from "zustand";
import { useLanguage } from "#engine/language/use-language.ts";
import type { ConversationInbox, StoredNotice } from "#engine/notices/conversation-inbox.ts";
import type { InboxNotice } from "#engine/notices/inbox-notices.ts";
import { type AnsweredQuestion, mergeQuestionActivity } from "#engine/notices/question-activity.ts";
import { groupBy } from "#engine/shared/group-by.ts";
import { compareText } from "#engine/shared/text-order.ts";
import { activityInboxStore } from "#ui/store/activity/activity-inbox-store.ts";
import { useAppStore } from "#ui/store/app-store.ts";
import "./clarifications.css";

/** What the card's agent asked in the middle of its work, and was told. */
export const Clarifications = ({ nodeId }: { readonly nodeId: string }) => {
  const { t } = useLanguage();
  const inbox = useAppStore(({ settings }) => settings?.conversationInbox);
  const notices = useStore(activityInboxStore, ({ items }) => items);
  // The fallback to an empty inbox is made inside the memo; as a dependency, a new object at each
  // render would defeat it.
  const questions = useMemo(() => answeredQuestions(nodeId, inbox ?? {}, notices), [nodeId, inbox, notices]);
  if (questions.length === 0) return null;
  return (
    <section className="clarifications">
      <b>{t("澄清问答", "Clarifications")}</b>
      {questions.map(({ question, answer }, index) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: a question has nothing but its place
        <div key={index} className="select-text">
          <p>
            {t("问题：", "Question: ")}
            {question}
          </p>
          {answer !== undefined && (
            <p>
              {t("回答：", "Answer: ")}
              {answer}
            </p>
          )}
        </div>
      ))}
    </section>
  );
};

/** In the order in which they were asked. Both lists may know the same questions, and either may know more of them. */
const answeredQuestions = (
  nodeId: string,
  inbox: ConversationInbox,
  notices: readonly InboxNotice[],
): readonly AnsweredQuestion[] => {
  // Stored notices come first, so for an id that both lists hold, the stored one supplies the id
  // and the time used for sorting.
  const known: readonly (StoredNotice | InboxNotice)[] = [
    ...Object.values(inbox).map(({ notice }) => notice),
    ...notices,
  ];
  const ofCard = known.filter((notice) => notice.nodeId === nodeId && notice.kind === "input");
  return [...groupBy(ofCard, ({ id }) => id).values()]
    .flatMap(([first, ...others]) => {
      if (!first) return [];
      const activity = mergeQuestionActivity(first.questionActivity, ...others.map((other) => other.questionActivity));
      // An answer that names no card belongs to the card that asked. One that names another card
      // is not shown on this one.
      const isHere = activity?.answerNodeId === undefined || activity.answerNodeId === nodeId;
      // The status is read after merging, so one list may still have the question open while the
      // other has its answer. The merged questions replace those of the first notice.
      return activity?.status === "answered" && isHere ? { ...first, questions: activity.questions } : [];
    })
    .sort((one, other) => one.receivedAt - other.receivedAt || compareText(one.id, other.id))
    .flatMap(({ questions }) => questions);
};
