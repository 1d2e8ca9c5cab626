import { useLanguage } from "#engine/language/use-language.ts";
import type { CardDelivery } from "#ui/store/app-state.ts";
import { useAppStore } from "#ui/store/app-store.ts";
import { hasLeft } from "#ui/store/sending/deliver-message.ts";
import { isSelectedStopping, selectedCard } from "../draft/canvas-facts.ts";
import { stopCurrentTurn } from "../draft/submit-draft.ts";
import { ContextLine } from "../parts/context-line.tsx";
import "./failed-delivery-line.css";

/** In place of where the next message goes: what has become of the last one, which did not get to its computer for sure. */
export const FailedDeliveryLine = () => {
  const { t } = useLanguage();
  const delivery = useAppStore((state) => selectedCard(state)?.delivery);
  const isStopping = useAppStore(isSelectedStopping);
  const takeBack = delivery?.mayHaveRun
    ? t("取消待确认发送", "Cancel unconfirmed delivery")
    : t("关闭本次失败发送", "Dismiss failed send");
  return (
    <>
      <ContextLine tone="amber">{t(...textOf(delivery))}</ContextLine>
      <button type="button" className="button button-line" disabled={isStopping} onClick={stopCurrentTurn}>
        {isStopping ? t("正在取消…", "Cancelling…") : takeBack}
      </button>
    </>
  );
};

const textOf = (delivery: CardDelivery | undefined): readonly [chinese: string, english: string] => {
  if (delivery?.mayHaveRun) {
    return [
      "发送结果尚未确认，无法判断电脑是否已执行。可取消本次发送并等待确认，或选择其他卡片继续。",
      "Delivery is unconfirmed; the computer may already be running it. Cancel and wait for confirmation, or select another card to continue.",
    ];
  }
  return hasLeft(delivery)
    ? [
        "消息没有执行。关闭本次失败发送后，可在原处修改并重新发送。",
        "This message has not run. Dismiss it to change it or send it again from where it was written.",
      ]
    : [
        "发送在提交前失败，电脑尚未收到本条指令。请返回原卡片后重试。",
        "Sending failed before submission; the computer has not received this command. Return to the original card to retry.",
      ];
};
