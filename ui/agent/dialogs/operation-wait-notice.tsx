/*
 * Puts an action into words in the current language and hands them to a wait box, together with a
 * text for the elapsed seconds and a hint for long waits.
 */
import { useLanguage } from "#engine/language/use-language.ts";
import { WaitBox } from "#ui/shared/panel/wait-box.tsx";

interface OperationWaitNoticeProps {
  readonly command: string;
  readonly action: string;
  /** The name of what the action works on. */
  readonly target?: string | undefined;
}

/** What a computer is doing for a panel, and for how long. */
export const OperationWaitNotice = ({ command, action, target }: OperationWaitNoticeProps) => {
  const { t } = useLanguage();
  // Spreading false adds nothing, so "read" and "reload" have labels only for the command
  // "plugins". Elsewhere they get the general "Running operation", like any action without an
  // entry.
  const labels: Readonly<Record<string, string>> = {
    install: t("正在安装插件", "Installing plugin"),
    uninstall: t("正在卸载插件", "Uninstalling plugin"),
    enable: t("正在启用", "Enabling"),
    disable: t("正在停用", "Disabling"),
    ...(command === "plugins" && {
      read: t("正在加载插件目录", "Loading plugin catalog"),
      reload: t("正在加载插件目录", "Loading plugin catalog"),
    }),
  };
  const label = labels[action] ?? t("正在执行操作", "Running operation");
  // An absent or empty target leaves the label alone, without the dot.
  return (
    <WaitBox
      label={target ? `${label} · ${target}` : label}
      elapsedText={(seconds) => t(`已等待 ${seconds} 秒`, `${seconds}s elapsed`)}
      hint={t(
        "等待时间较长，仍在等待服务返回结果。无需重复点击；完成或超时后会在这里显示结果。",
        "This is taking longer than usual. Still waiting for the service; no need to click again. The result or timeout will appear here.",
      )}
    />
  );
};
