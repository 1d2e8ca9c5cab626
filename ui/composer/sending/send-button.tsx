import { type MouseEvent, type PointerEvent, useRef } from "react";
import { useLanguage } from "#engine/language/use-language.ts";
import { madeWith, usePress } from "#ui/shared/gestures/use-press.ts";
import { ActionIcon } from "#ui/shared/icons/action-icon.tsx";
import { SendIcon } from "#ui/shared/icons/composer-icons.tsx";
import { pendingAttachmentsFor } from "#ui/store/account/attachment-drafts.ts";
import { useAppStore } from "#ui/store/app-store.ts";
import type { SendResult } from "#ui/store/sending/send-types.ts";
import { isSelectedStopping, isSelectedStreaming } from "../main/canvas-facts.ts";
import { useIsBusy } from "../main/composer-store.ts";
import { useDraft } from "../main/drafts.ts";
import { stopCurrentTurn, submitDraft } from "./submit-draft.ts";

interface SendButtonProps {
  readonly onMessageSent: ((sent: SendResult) => void) | undefined;
}

type Action = "send" | "stop";

/** A second press that follows so soon was meant for the button as it was at the first. */
const doublePressMs = 300;

/** Sends the draft; while the selected card is being answered, stops that. No press meant for one does the other. */
export const SendButton = ({ onMessageSent }: SendButtonProps) => {
  const { t } = useLanguage();
  const hasText = useDraft((text) => /\S/.test(text));
  const hasFiles = useAppStore((state) => pendingAttachmentsFor(state).length > 0);
  const isStreaming = useAppStore(isSelectedStreaming);
  const isStopping = useAppStore(isSelectedStopping);
  const isBusy = useIsBusy();
  const action: Action = isStreaming || isStopping ? "stop" : "send";
  const canSend = action === "send" && (hasText || hasFiles) && !isBusy;

  /** What the button stood for when the last pointer went down on it; null once that press has acted. */
  const pressedFor = useRef<Action | null>(null);
  const lastAct = useRef<{ readonly action: Action; readonly at: number } | null>(null);

  const act = async (event: MouseEvent): Promise<void> => {
    const at = event.timeStamp;
    if (madeWith(event) === "pointer" && pressedFor.current !== action) return;
    pressedFor.current = null;
    if (lastAct.current && lastAct.current.action !== action && at - lastAct.current.at < doublePressMs) return;
    lastAct.current = { action, at };
    if (action === "stop") return stopCurrentTurn();
    const sent = await submitDraft();
    if (sent) onMessageSent?.(sent);
  };
  const press = usePress(act);

  const onPointerDown = (event: PointerEvent<HTMLButtonElement>): void => {
    press.onPointerDown(event);
    pressedFor.current = action;
    if (isStreaming && event.pointerType === "mouse" && event.button === 0) void act(event);
  };

  const stopLabel = isStopping
    ? t("正在停止，等待电脑确认", "Stopping, waiting for the computer")
    : t("停止生成", "Stop generating");
  const label = action === "stop" ? stopLabel : t("发送", "Send");
  const sendSign = isBusy ? <span aria-hidden="true">…</span> : <SendIcon />;
  return (
    <button
      type="button"
      className={action === "stop" ? "composer-send is-stopping" : "composer-send"}
      aria-label={label}
      title={label}
      disabled={action === "stop" ? isStopping : !canSend}
      data-onboarding-send={canSend ? "" : undefined}
      {...press}
      onPointerDown={onPointerDown}
      onMouseDown={keepFocusInField}
    >
      {action === "stop" ? <ActionIcon kind="stop" /> : sendSign}
    </button>
  );
};

const keepFocusInField = (event: MouseEvent): void => event.preventDefault();
