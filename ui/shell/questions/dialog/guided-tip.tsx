import { useLanguage } from "#engine/language/use-language.ts";

interface GuidedTipProps {
  readonly open: boolean;
  /** What the button says that sends the answers. */
  readonly submitLabel: string;
}

/** Tells a newcomer, whose guide waits meanwhile, what this is about. */
export const GuidedTip = ({ open, submitLabel }: GuidedTipProps) => {
  const { t } = useLanguage();
  return (
    <div className="question-tip" role="status">
      <b>{t("AI 正在向你确认需求", "AI is checking what you need")}</b>
      <p>
        {open
          ? t(
              `选择选项或填写自己的回答，再点击“${submitLabel}”。指引会等你处理完提问后再继续；也可以跳过，答案由你决定。`,
              `Choose an option or type your own answer, then click “${submitLabel}”. The guide waits while you handle this question. You can also skip; the choice is yours.`,
            )
          : t(
              "这个问题已经无法提交。关闭它后，指引会根据当前回答继续。",
              "This question can no longer accept answers. Close it to resume the guide from the current response.",
            )}
      </p>
    </div>
  );
};
