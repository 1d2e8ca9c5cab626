/*
 * Shows one step of the guide above the search, with a button to go on. It keeps no state: the
 * caller supplies the total, decides when the button is disabled and does the moving on.
 */
import { useLanguage } from "#engine/language/use-language.ts";
import { CoachStep } from "./coach-step.tsx";
import "./coach-strip.css";

interface SearchStripProps {
  readonly total: number;
  readonly disabled: boolean;
  readonly onNext: () => void;
}

/** What the guide for newcomers says over the search while it shows that. */
export const SearchStrip = ({ total, disabled, onNext }: SearchStripProps) => {
  const { t } = useLanguage();
  // The step is fixed at 8. The extra step on a phone comes after the search, so it changes the
  // total but not this number.
  return (
    <div className="coach-strip" data-search-guide="">
      <CoachStep step={8} total={total} topic="Search" />
      <p className="coach-text">
        {t(
          "这里可以输入关键词，选择搜索标题、提问、回答或思考过程，并切换全部画布或指定画布。可以试着搜索；看完点击“下一步”继续指引。",
          "Enter keywords, choose titles, questions, answers or reasoning, and search all or selected canvases. Try a search; when finished, click Next to continue the tour.",
        )}
      </p>
      <button type="button" className="button button-ink" disabled={disabled} onClick={onNext}>
        {t("下一步", "Next")}
      </button>
    </div>
  );
};
