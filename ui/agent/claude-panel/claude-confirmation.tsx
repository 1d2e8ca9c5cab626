/*
 * Shows the box that asks before a command is carried out, and nothing while no confirmation is
 * pending. The question is built from the pending command; for an import it also lists the chosen
 * entries, found by looking up the command's ids in the last answer.
 */
import { useLanguage } from "#engine/language/use-language.ts";
import { commandPanelLabel } from "#engine/remote/commands/panel-labels.ts";
import { ConfirmBox } from "#ui/shared/panel/confirm-box.tsx";
import { ImportScope, selectedImports } from "./entries/import-list.tsx";
import type { ClaudePanel } from "./use-claude-panel.ts";

/** Says what is to be done on the computer, and waits. */
export const ClaudeConfirmation = ({ confirmation, answered, busy, confirm, cancel }: ClaudePanel) => {
  // Stays above the early return, because React needs the same hooks on each render.
  const { language, t } = useLanguage();
  if (!confirmation) return null;
  const { name, action = "list", target = "", scope } = confirmation;
  const isImport = name === "import";
  // An absent scope stays undefined here, and the brackets below are then left out.
  const labels = [action, scope].map((key) => key && commandPanelLabel(key, language));
  const what = isImport
    ? t("导入所选配置与项目指引", "Import selected configuration and project guidance")
    : `/${name} ${labels[0]} ${target} ${scope ? `(${labels[1]})` : ""}`.trim();
  return (
    <ConfirmBox
      question={`${t("确认在执行电脑上进行此操作：", "Confirm this operation on the execution computer:")} ${what}`}
      disabled={busy}
      onConfirm={confirm}
      onCancel={cancel}
    >
      {isImport && (
        <ul>
          {selectedImports(answered.result, confirmation).map((item) => (
            <li key={item.id}>
              {item.title} · <ImportScope {...item} />
            </li>
          ))}
        </ul>
      )}
    </ConfirmBox>
  );
};
