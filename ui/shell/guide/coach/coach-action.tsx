/*
 * Chooses what stands at the end of the coach's footer: a button that restarts, goes back, leads
 * on or completes, or a note that the user's own action is awaited. The checks run from top to
 * bottom and the first match wins, so trouble comes before the ordinary control of a stage.
 */
import { useLanguage } from "#engine/language/use-language.ts";
import type { GuideScene } from "../guide-scene.ts";

export interface CoachActions {
  readonly onRestart: () => void;
  /** Leads from another card back to the first one. */
  readonly onGoBack: () => void;
  readonly onNext: () => void;
  readonly onComplete: () => void;
}

interface CoachActionProps extends CoachActions {
  readonly scene: GuideScene;
  readonly isAnswering: boolean;
  readonly hasFailed: boolean;
}

/** The button that leads on; where the user's own action does, words that say so. */
export const CoachAction = ({ scene, isAnswering, hasFailed, ...actions }: CoachActionProps) => {
  const { t } = useLanguage();
  const { stage, toolStep, paused, wrongCardSelected, canvasListVisible } = scene;
  const next = t("下一步", "Next");
  // A failure in "response" concerns the first card, on which the rest of the tour builds, so the
  // way on is a restart. A failure in a later stage such as "fork-wait" falls to the next check
  // and leads back to the canvas.
  const isLost = paused || (hasFailed && stage === "response");
  if (isLost) return <Button onClick={actions.onRestart}>{t("从新画布重新开始", "Restart in new canvas")}</Button>;
  if (wrongCardSelected || hasFailed) return <Button onClick={actions.onGoBack}>{t("返回画布", "Show canvas")}</Button>;
  // Has to stand before the next check, which also matches "tools" and would offer Next on the
  // last tool step.
  if (stage === "tools" && toolStep === 6) {
    return <Button onClick={actions.onComplete}>{t("开始旅程", "Start your journey")}</Button>;
  }
  // These stages show something and ask for no action, so a button leads on. For "canvas-list" it
  // stays disabled until the list can be seen.
  if (stage === "finish" || stage === "canvas-list" || stage === "local-search" || stage === "tools") {
    return (
      <Button disabled={stage === "canvas-list" && !canvasListVisible} onClick={actions.onNext}>
        {next}
      </Button>
    );
  }
  // Here the click on the named control leads on. With the list hidden, that control is out of
  // sight and the general text below is used.
  if (canvasListVisible && stage === "activity-box") {
    return <Waiting>{t("点击全局 Activity", "Click global Activity")}</Waiting>;
  }
  if (canvasListVisible && stage === "search-box") {
    return <Waiting>{t("点击侧栏全局 Search", "Click global Search")}</Waiting>;
  }
  if (isAnswering) return <Waiting tone="sky">{t("正在生成回答…", "Generating answer…")}</Waiting>;
  return <Waiting>{t("等待你的操作", "Waiting for your action")}</Waiting>;
};

interface ButtonProps {
  readonly disabled?: boolean;
  readonly onClick: () => void;
  readonly children: string;
}

const Button = (props: ButtonProps) => <button type="button" className="button button-ink" {...props} />;

/**
 * Amber, the default, marks the user's turn. Sky is passed while an answer is being generated.
 */
const Waiting = ({ tone = "amber", children }: { readonly tone?: "amber" | "sky"; readonly children: string }) => (
  <span className="coach-waiting" data-tone={tone}>
    {children}
  </span>
);
