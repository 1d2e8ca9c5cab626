/*
 * Chooses the one line that tells the user where the next message will go. The selected card
 * decides first: a failed delivery, then a running turn, then any cards on the canvas, and an
 * empty canvas gets the line for a first message. For a running turn, a second component weighs
 * the user's setting, the computer's abilities and the state of the target.
 */
import { useLanguage } from "#engine/language/use-language.ts";
import { useAppStore } from "#ui/store/app-store.ts";
import { FailedDeliveryLine } from "../agent/failed-delivery-line.tsx";
import { useAgentTarget } from "../agent/target/agent-target.ts";
import { isSelectedStreaming, selectCanvasFacts, selectedCard } from "../draft/canvas-facts.ts";
import { ContextLine, FirstMessageLine } from "../parts/context-line.tsx";

export const ClaudeContextLine = () => {
  const { t } = useLanguage();
  // Stays true when the canvas has cards, whatever the state of the selected one, so it is tested
  // last.
  const hasCards = useAppStore((state) => selectCanvasFacts(state).hasCards);
  const isStreaming = useAppStore(isSelectedStreaming);
  // With no selected card or no delivery the comparison is with undefined and gives false.
  const hasFailed = useAppStore((state) => selectedCard(state)?.delivery?.state === "failed");
  // A failed delivery comes before streaming, so a card for which both hold shows the failure.
  if (hasFailed) return <FailedDeliveryLine />;
  if (isStreaming) return <RunningLine />;
  if (hasCards) return <ContextLine>{t("从选中的方框继续", "Continue from the selected card")}</ContextLine>;
  return (
    <FirstMessageLine
      onNewCanvas={t(
        "新 Agent 会话：这条消息将成为画布的根方框",
        "New Agent session: this message will become the root card",
      )}
    />
  );
};

const RunningLine = () => {
  const { t } = useLanguage();
  // Compares with false strictly: settings that are not there yet, or lack this entry, do not
  // count as switched off.
  const isRuledOut = useAppStore(({ settings }) => settings?.agentLiveInputEnabled === false);
  const device = useAgentTarget(({ target }) => target?.device);
  const isConfirmed = useAgentTarget(({ target }) => target?.state === "ready");
  // The user's own setting is looked at before the computer, since updating the app would not help
  // while sending is switched off.
  const text = (): string => {
    if (isRuledOut) {
      return t(
        "当前轮次正在执行；已关闭工作期间发送，可先编辑草稿。",
        "This turn is running. Sending while working is off; you can still edit your draft.",
      );
    }
    // Needs a known device. A device whose snapshot has no claudeCode gets the advice to update,
    // while a missing device falls through to the last case.
    if (device && !device.snapshot.claudeCode?.liveInput) {
      return t(
        "当前轮次正在执行；请更新执行电脑的 App 以排队或追加消息。",
        "This turn is running. Update the computer app to queue or append messages.",
      );
    }
    // Queueing is promised only once the target is "ready"; until then the text merely says that
    // one can continue later.
    return isConfirmed
      ? t(
          "当前轮次正在执行；排队的消息会在本轮完成后自动开始。",
          "This turn is running. Queued messages start when it finishes.",
        )
      : t("当前轮次正在执行，完成后可从这里继续。", "This turn is running. Continue here when it finishes.");
  };
  return <ContextLine>{text()}</ContextLine>;
};
