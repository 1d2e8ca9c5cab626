import { useLanguage } from "#engine/language/use-language.ts";
import { WaitBox } from "#ui/shared/panel/wait-box.tsx";

/** The list is read, a session, or the canvas that was made of one is fetched. */
export const SessionProgress = ({ step }: { readonly step: "list" | "session" | "canvas" }) => {
  const { t } = useLanguage();
  const labels = {
    list: t("正在读取会话列表…", "Loading sessions…"),
    session: t("正在连接并读取会话…", "Connecting and loading session…"),
    canvas: t("正在打开画布…", "Opening canvas…"),
  };
  return (
    <WaitBox
      label={labels[step]}
      elapsedText={(seconds) => t(`已用时 ${seconds} 秒`, `${seconds}s elapsed`)}
      hint={t("大型会话需要更长时间，仍在处理中。", "Large sessions can take longer. Loading is still in progress.")}
      hintAfterSeconds={10}
    />
  );
};
