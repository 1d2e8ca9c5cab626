/*
 * Offers a select box with the requests of the open canvas once there are at least two. Choosing
 * one passes its id to turnToQuestion, and the box follows when the new shownId comes back as a
 * prop.
 */
import { useShallow } from "zustand/react/shallow";
import { useLanguage } from "#engine/language/use-language.ts";
import { PlainSelect } from "#ui/shared/controls/icon-select.tsx";
import { useAppStore } from "#ui/store/app-store.ts";
import { openCanvasQuestions } from "../state/question-choice.ts";
import { turnToQuestion } from "../state/question-store.ts";
import { closedText } from "../state/question-timing.ts";

/** Leads to what else is asked on the open canvas. */
export const QuestionSwitcher = ({ shownId }: { readonly shownId: string }) => {
  const { t } = useLanguage();
  // Compares the list item by item, so a newly built array with the same requests causes no
  // render.
  const requests = useAppStore(useShallow(openCanvasQuestions));
  if (requests.length < 2) return null;
  // Counted from 1: the second of three reads 2 / 3. An id that is not in the list would give 0.
  const place = requests.findIndex(({ id }) => id === shownId) + 1;
  return (
    <div className="question-switcher">
      <span>
        {t(
          `问题 ${place} / ${requests.length} · 可切换查看`,
          `Request ${place} of ${requests.length} · Switch to view`,
        )}
      </span>
      <PlainSelect
        className="framed-select"
        aria-label={t("切换问题", "Switch question")}
        value={shownId}
        onChange={({ target }) => turnToQuestion(target.value)}
      >
        {requests.map(({ id, status, questions }, index) => {
          const texts = questions.map(({ question }) => question).join(" / ");
          const closed = closedText({ status });
          // A request without a status counts as pending and gets no mark. For others the pair
          // holds the Chinese wording first and the English second, each put in its own kind of
          // brackets.
          const mark = !status || status === "pending" ? "" : t(`（${closed[0]}）`, ` (${closed[1]})`);
          return (
            <option key={id} value={id}>
              {`${index + 1}. ${texts}${mark}`}
            </option>
          );
        })}
      </PlainSelect>
    </div>
  );
};
