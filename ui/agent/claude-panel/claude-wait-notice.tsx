/*
 * Tells the user what is being waited for: a general line for most commands, but the action and
 * the plugin's name for "plugin".
 */
import { useLanguage } from "#engine/language/use-language.ts";
import { WaitBox } from "#ui/shared/panel/wait-box.tsx";
import { OperationWaitNotice } from "../dialogs/operation-wait-notice.tsx";
import { stripMarketplaceSuffix } from "./plugins/merge-plugin-result.ts";
import type { ClaudePanel } from "./use-claude-panel.ts";

/** Only work on plugins takes so long that one wants to know what it is. */
export const ClaudeWaitNotice = ({ latest, answered }: ClaudePanel) => {
  const { t } = useLanguage();
  const { name, action = "list", target } = latest;
  if (name !== "plugin") return <WaitBox label={t("正在读取或执行…", "Working…")} />;
  // The title comes from the answered list. A target that isn't listed is shortened instead, so
  // "ferry@harbour" reads "ferry"; actions outside the four below count as "read".
  const item = answered.result.items?.find(({ id }) => id === target);
  return (
    <OperationWaitNotice
      command="plugins"
      action={["install", "uninstall", "enable", "disable"].includes(action) ? action : "read"}
      target={item?.title || (target && stripMarketplaceSuffix(target))}
    />
  );
};
