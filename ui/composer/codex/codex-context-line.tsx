import { useLanguage } from "#engine/language/use-language.ts";
import { useAppStore } from "#ui/store/app-store.ts";
import { selectCanvasFacts } from "../draft/canvas-facts.ts";
import { BranchLine, FirstMessageLine } from "../parts/context-line.tsx";

export const CodexContextLine = () => {
  const { t } = useLanguage();
  const hasCards = useAppStore((state) => selectCanvasFacts(state).hasCards);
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
