import { useLanguage } from "#engine/language/use-language.ts";
import type { PendingInput } from "#engine/remote/devices/device-records.ts";
import { useMeantPress } from "#ui/shared/gestures/use-meant-press.ts";
import { ActionIcon } from "#ui/shared/icons/action-icon.tsx";
import "./agent-parts.css";

interface QueueListProps {
  readonly items: readonly PendingInput[];
  /** A few words on how far a message has come. */
  readonly describe: (item: PendingInput) => string;
  /** The message that is being changed. No other can be, until that has ended. */
  readonly busy: { readonly id: string; readonly with: "append" | "cancel" } | null;
  readonly canAppend: (item: PendingInput) => boolean;
  readonly canCancel: (item: PendingInput) => boolean;
  readonly onAppend: (id: string) => void;
  readonly onCancel: (id: string) => void;
}

/** The messages that wait for the end of a turn. Each can still join the turn, or be called off. */
export const QueueList = ({ items, describe, ...row }: QueueListProps) => {
  // With a message that leaves, the buttons of the next come to stand where its own were. Ids also change by themselves,
  // when a computer gives its own.
  const isMeant = useMeantPress(items.map(({ text }) => text).join("\n"));
  if (items.length === 0) return null;
  return (
    <ul className="composer-queue" onClickCapture={(click) => isMeant(click) || click.stopPropagation()}>
      {items.map((item) => (
        <li key={item.id}>
          <p>
            <small>{describe(item)}</small>
            {item.text}
            {item.attachments?.length ? ` 🖼 ${item.attachments.map(({ name }) => name).join(", ")}` : ""}
          </p>
          {item.mode !== "steer" && <QueueButtons item={item} {...row} />}
        </li>
      ))}
    </ul>
  );
};

type QueueButtonsProps = Omit<QueueListProps, "items" | "describe"> & { readonly item: PendingInput };

const QueueButtons = ({ item, busy, canAppend, canCancel, onAppend, onCancel }: QueueButtonsProps) => {
  const { t } = useLanguage();
  const running = busy?.id === item.id ? busy.with : null;
  const cancelLabel = running === "cancel" ? t("正在取消…", "Cancelling…") : t("取消", "Cancel");
  return (
    <>
      <button
        type="button"
        className="button"
        title={t("将这条排队消息并入当前轮次", "Append this queued message to the current turn")}
        disabled={busy !== null || !canAppend(item)}
        onClick={() => onAppend(item.id)}
      >
        {running === "append" ? t("正在转换…", "Appending…") : t("转为 Append", "Append")}
      </button>
      <button
        type="button"
        className="icon-button"
        aria-label={cancelLabel}
        title={t("取消这条排队消息，不影响当前执行", "Cancel this queued message without stopping the current turn")}
        disabled={busy !== null || !canCancel(item)}
        onClick={() => onCancel(item.id)}
      >
        <ActionIcon kind="close" />
      </button>
    </>
  );
};
