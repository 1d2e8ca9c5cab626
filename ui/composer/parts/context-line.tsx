import type { ReactNode } from "react";
import { useLanguage } from "#engine/language/use-language.ts";
import { parseUploadedFiles } from "#ui/canvas/card/parts/uploaded-files.ts";
import { Tooltip } from "#ui/shared/controls/tooltip.tsx";
import { ActionIcon } from "#ui/shared/icons/action-icon.tsx";
import { truncateText } from "#ui/shared/truncate-text.ts";
import { useAppStore } from "#ui/store/app-store.ts";
import { selectCanvasFacts, selectedCard } from "../draft/canvas-facts.ts";
import { useIsSending } from "../draft/draft-store.ts";
import { isVoiceLive, useVoiceStore } from "../draft/voice-store.ts";
import "./context-line.css";

interface ContextLineProps {
  readonly tone?: "amber" | "sky";
  readonly children: ReactNode;
}

/** Says where the next message goes, or why it must wait. */
export const ContextLine = ({ tone, children }: ContextLineProps) => (
  <p className="composer-context" data-tone={tone}>
    {children}
  </p>
);

/** Over an empty canvas. `onNewCanvas` is what stands there while no canvas is open. */
export const FirstMessageLine = ({ onNewCanvas }: { readonly onNewCanvas: string }) => {
  const { t } = useLanguage();
  const hasCanvas = useAppStore(({ currentCanvasId }) => currentCanvasId !== null);
  const isSending = useIsSending();
  const isTalking = useVoiceStore(isVoiceLive);
  if (!hasCanvas || isTalking) return <ContextLine>{onNewCanvas}</ContextLine>;
  return (
    <ContextLine>
      {isSending
        ? t("画布已创建，正在发送首条消息…", "Canvas created. Sending the first message…")
        : t(
            "此画布还没有卡片。发送消息可创建第一张卡片；若上次发送中断，请重试。",
            "This canvas has no cards yet. Send a message to create the first card; retry if the previous send was interrupted.",
          )}
    </ContextLine>
  );
};

/** While the selected card's turn runs on, since a stop takes its time to get there. */
export const StoppingLine = () => {
  const { t } = useLanguage();
  return <ContextLine tone="amber">{t("正在停止，等待电脑确认…", "Stopping, waiting for the computer…")}</ContextLine>;
};

interface BranchLineProps {
  readonly explanation: string;
  /** Says it, given the selected card's message and the number of turns up to it. */
  readonly children: (message: string, turns: number) => string;
}

export const BranchLine = ({ explanation, children }: BranchLineProps) => {
  const { t } = useLanguage();
  const question = useAppStore((state) => parseUploadedFiles(selectedCard(state)?.userMessage ?? "").text);
  const turns = useAppStore((state) => selectCanvasFacts(state).branchDepth);
  return (
    <ContextLine tone="sky">
      <Tooltip text={explanation}>
        <span>
          <ActionIcon kind="branch" />
          {children(truncateText(question || t("(附件)", "(attachment)"), 20), turns)}
        </span>
      </Tooltip>
    </ContextLine>
  );
};
