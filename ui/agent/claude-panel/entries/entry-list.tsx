/*
 * Lists the entries of the last answer and puts under each the buttons that suit the command. The
 * name of the latest command selects a function in entryActions, which turns an entry into action
 * names; a press sends that action with the entry's id as target.
 */
import { useLanguage } from "#engine/language/use-language.ts";
import { commandPanelLabel } from "#engine/remote/commands/panel-labels.ts";
import { GrowingList } from "../../dialogs/growing-list.tsx";
import type { ClaudePanelItem } from "../panel-records.ts";
import type { ClaudePanel } from "../use-claude-panel.ts";
import { Entry, entryKey } from "./entry.tsx";

/** The entries of a panel, each with what one can do with it. */
export const EntryList = ({ answered, latest, busy, request }: ClaudePanel) => {
  const { language, t } = useLanguage();
  // Undefined for a command without entry actions, whose rows then have no buttons.
  const actionsOf = entryActions[latest.name];
  const labels: Readonly<Record<string, string>> = { read: t("编辑", "Edit"), select: t("使用", "Use") };
  return (
    <GrowingList
      items={answered.result.items ?? []}
      keyOf={entryKey}
      query=""
      paused={busy}
      renderItem={(item) => (
        <Entry item={item}>
          {actionsOf && (
            <div className="entry-actions">
              {actionsOf(item).map((action, _, { length }) => (
                <button
                  key={action}
                  type="button"
                  className={length === 1 || action === "login" ? "button button-lead" : "button"}
                  disabled={busy}
                  onClick={() => request({ action, target: item.id })}
                >
                  {labels[action] ?? commandPanelLabel(action, language)}
                </button>
              ))}
            </div>
          )}
        </Entry>
      )}
    />
  );
};

/**
 * The number of actions matters too: a lone one is drawn as the leading button, as "login" is in
 * any case. A server with "needs-auth" gets reconnect, disable and login, with login leading.
 */
const entryActions: Readonly<Record<string, (item: ClaudePanelItem) => readonly string[]>> = {
  mcp: ({ status }) => [
    "reconnect",
    status === "disabled" ? "enable" : "disable",
    ...(status === "needs-auth" ? ["login"] : []),
  ],
  memory: () => ["read"],
  "output-style": () => ["select"],
  tasks: () => ["output", "stop"],
};
