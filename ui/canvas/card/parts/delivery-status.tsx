/*
 * Tells how far a message has come on its way to a computer, with the seconds it has taken. The
 * wording is picked from the delivery's state and phase, and a timer redraws the seconds while it
 * is being sent. Further lines appear for an upload's percentage, for a wait that lasts unusually
 * long and for a message that may already have run.
 */
import { useEffect, useReducer } from "react";
import { useLanguage } from "#engine/language/use-language.ts";
import type { DeliveryProgress } from "#engine/shared/event-hub.ts";
import { ProgressBar } from "#ui/shared/controls/progress-bar.tsx";
import type { CardDelivery } from "#ui/store/app-state.ts";
import { hasLeft } from "#ui/store/sending/deliver-message.ts";
import "./delivery-status.css";

type Text = readonly [chinese: string, english: string];

/** After that long, a computer that is there has taken the message. */
const usualSeconds = 15;

interface DeliveryStatusProps {
  readonly delivery: CardDelivery;
  /** Screen readers hear of each new state. One of several that stand on the page may tell them. */
  readonly isAnnounced?: boolean;
}

/** How a message gets to its computer. */
export const DeliveryStatus = ({ delivery, isAnnounced = false }: DeliveryStatusProps) => {
  const { t } = useLanguage();
  const { state, progress } = delivery;
  // The number stands outside the element with the status role, so an announced state is not read
  // out again each second. It also decides when the hint about a long wait appears: from
  // `usualSeconds` on, and only while sending a message that `hasLeft` accepts.
  const seconds = useSeconds(delivery);
  return (
    <div className="delivery-status" data-failed={state === "failed" || undefined}>
      <p>
        <span role={isAnnounced ? "status" : undefined}>{t(...stateText(delivery))}</span> · {seconds}
        {t("秒", "s")}
      </p>
      {progress?.uploadPercent !== undefined && (
        <>
          <p>
            {t("附件上传", "Attachment upload")} · {progress.uploadPercent}%
          </p>
          <ProgressBar label={t("附件上传进度", "Attachment upload progress")} percent={progress.uploadPercent} />
        </>
      )}
      {state === "sending" && hasLeft(delivery) && seconds >= usualSeconds && (
        <p role={isAnnounced ? "alert" : undefined}>
          {t(
            "仍在等待电脑确认，尚未确认开始执行。请检查电脑是否在线、App 是否运行。",
            "Still waiting for computer confirmation; execution has not been confirmed. Check that the computer is online and the app is running.",
          )}
        </p>
      )}
      {delivery.mayHaveRun && (
        <p role={isAnnounced ? "alert" : undefined}>
          {t(
            "请检查执行电脑的会话状态后再重试，避免重复发送。",
            "Check the conversation on the computer before retrying to avoid duplicates.",
          )}
        </p>
      )}
    </div>
  );
};

/** Whole seconds since the message was sent, up to its arrival. */
const useSeconds = ({ state, startedAt, finishedAt }: CardDelivery): number => {
  // The count itself is never read. Raising it forces a render, in which the time is worked out
  // anew from the clock, so a late tick does not add up to an error.
  const [, tick] = useReducer((count: number) => count + 1, 0);
  const isUnderWay = state === "sending";
  // biome-ignore lint/correctness/useExhaustiveDependencies: another message starts its own seconds
  useEffect(() => {
    // No timer runs once the state is no longer "sending"; the cleanup of the earlier effect has
    // stopped the old one.
    if (!isUnderWay) return undefined;
    const timer = setInterval(tick, 1_000);
    return () => clearInterval(timer);
  }, [isUnderWay, startedAt]);
  // Start 10,000 and finish 14,900 give 4. If the clock was set back below `startedAt`, the lower
  // bound shows 0 instead of a negative number.
  return Math.max(0, Math.floor(((finishedAt ?? Date.now()) - startedAt) / 1_000));
};

/**
 * The order matters. "Sent" wins over everything, and `mayHaveRun` comes before cancelled and
 * failed, so that neither claims a message did not arrive when that is uncertain.
 */
const stateText = ({ state, progress, mayHaveRun }: CardDelivery): Text => {
  if (state === "sent") return ["已发送", "Sent"];
  if (mayHaveRun) return ["发送未确认", "Delivery unconfirmed"];
  if (state === "cancelled") return ["已取消发送", "Delivery cancelled"];
  const texts = state === "failed" ? failedTexts : sendingTexts;
  // Falls back to `otherwise` when there is no progress or its phase has no text: a delivery that
  // failed while "queued" reads "Not delivered".
  return (progress && texts[progress.phase]) ?? texts.otherwise;
};

/**
 * Phases may be left out, but `otherwise` is required, so a lookup can always end in a text.
 */
type PhaseTexts = Partial<Record<DeliveryProgress["phase"], Text>> & { readonly otherwise: Text };

const sendingTexts: PhaseTexts = {
  uploading: ["正在上传附件", "Uploading attachments"],
  preparing: ["正在准备发送", "Preparing to send"],
  submitting: ["正在提交指令", "Submitting command"],
  queued: ["等待电脑接收", "Waiting for computer to receive"],
  receiving: ["电脑正在接收附件并准备执行", "Computer is receiving attachments and preparing to run"],
  otherwise: ["正在发送到电脑", "Sending to computer"],
};

const failedTexts: PhaseTexts = {
  uploading: ["附件上传失败", "Attachment upload failed"],
  preparing: ["发送准备失败", "Send preparation failed"],
  otherwise: ["未送达", "Not delivered"],
};
