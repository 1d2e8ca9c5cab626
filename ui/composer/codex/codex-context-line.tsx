/*
 * Picks the one line that tells the user where the next message will go. CodexContextLine tests
 * the cases in order of urgency: a failed delivery, a running turn, a canvas without cards, a
 * missing branch point, and last the ordinary fork from the current node. RunningLine splits the
 * second case further, by whether the computer's state is known, whether a stop is under way and
 * whether sending during work is switched off.
 */
import { useLanguage } from "#engine/language/use-language.ts";
import { useAppStore } from "#ui/store/app-store.ts";
import { FailedDeliveryLine } from "../agent/failed-delivery-line.tsx";
import { useAgentTarget } from "../agent/target/agent-target.ts";
import {
  isSelectedStopping,
  isSelectedStreaming,
  lacksBranchPoint,
  selectCanvasFacts,
  selectedCard,
} from "../draft/canvas-facts.ts";
import { BranchLine, ContextLine, FirstMessageLine, StoppingLine } from "../parts/context-line.tsx";

export const CodexContextLine = () => {
  const { t } = useLanguage();
  const hasCards = useAppStore((state) => selectCanvasFacts(state).hasCards);
  const hasNoPlace = useAppStore(lacksBranchPoint);
  const isStreaming = useAppStore(isSelectedStreaming);
  const hasFailed = useAppStore((state) => selectedCard(state)?.delivery?.state === "failed");
  // Tested before streaming, so a selected card that is both failed and streaming shows the
  // failure.
  if (hasFailed) return <FailedDeliveryLine />;
  if (isStreaming) return <RunningLine />;
  if (!hasCards) {
    return (
      <FirstMessageLine
        onNewCanvas={t(
          "新 Codex Agent 会话：这条消息将成为画布的根方框",
          "New Codex Agent session: this message will become the root card",
        )}
      />
    );
  }
  // Comes after the check for cards, since on an empty canvas there is no node that the user could
  // select.
  if (hasNoPlace) {
    return (
      <ContextLine tone="amber">
        {t(
          "请先选择当前节点；新的 Codex Agent 子方框会从该节点 fork",
          "Select the current node first; the new Codex Agent child card will fork from it.",
        )}
      </ContextLine>
    );
  }
  return (
    <BranchLine
      explanation={t(
        "从根到当前节点的对话历史会发给 Codex；Agent 上下文从当前节点 fork，不包含其他分支；所选 Codebase 仍由各分支共享同一工作目录",
        "The root-to-current-node history is sent to Codex. Agent context forks from the current node and excludes other branches; selected codebases still share the same working directory across branches.",
      )}
    >
      {(message, turns) =>
        t(
          `Codex Agent 从「${message}」fork 上下文 · ${turns} 轮 · Codebase 目录共享`,
          `Codex Agent forks context from “${message}” · ${turns} ${turns === 1 ? "turn" : "turns"} · shared codebase directory`,
        )
      }
    </BranchLine>
  );
};

/** Whether the running turn can be spoken to. */
const RunningLine = () => {
  const { t } = useLanguage();
  const isSending = useAppStore((state) => selectedCard(state)?.delivery?.state === "sending");
  const isStopping = useAppStore(isSelectedStopping);
  // Only an explicit false counts. Settings that are not loaded yet, or that lack this entry,
  // leave sending during work on.
  const isRuledOut = useAppStore(({ settings }) => settings?.agentLiveInputEnabled === false);
  const isConfirmed = useAgentTarget(({ target }) => target?.state === "ready") && !isSending;
  // A state, or failing that an error, counts as an answer. With neither, or with no target at
  // all, the text says that the computer is still being checked.
  const isAnswered = useAgentTarget(({ target }) => Boolean(target?.state ?? target?.error));
  const text = (): string => {
    if (!isConfirmed) {
      return isAnswered
        ? t(
            "执行电脑未连接，无法确认当前执行状态；恢复连接后才能追加或排队。",
            "The execution computer is not connected. Current execution status is unconfirmed; reconnect to append or queue messages.",
          )
        : t(
            "正在确认执行电脑的状态，确认后即可追加或排队…",
            "Checking the execution computer’s status before appending or queuing…",
          );
    }
    return isRuledOut
      ? t(
          "当前轮次正在执行；已关闭工作期间发送，可先编辑草稿。",
          "This turn is running. Sending while working is off; you can still edit your draft.",
        )
      : t(
          "当前轮次正在执行，继续发送会排队到下一轮。",
          "This turn is running. Send another message to queue the next turn.",
        );
  };
  // A stop is announced only while the computer's state is confirmed; otherwise the connection
  // text takes its place, because the progress of the stop cannot be known.
  if (isConfirmed && isStopping) return <StoppingLine />;
  return <ContextLine tone="amber">{text()}</ContextLine>;
};
