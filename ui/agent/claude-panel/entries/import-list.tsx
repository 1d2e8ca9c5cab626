/*
 * Lets the user tick configuration entries and sends the ticked ids as one "apply" command,
 * written as a JSON array in its content. The confirmation box reads the same array back through
 * selectedImports to name what will be imported, so the writing and the reading must keep the same
 * format. While a confirmation is pending the boxes are locked, which keeps the ticks in step with
 * the question.
 */
import { useState } from "react";
import { useLanguage } from "#engine/language/use-language.ts";
import type { ClaudeCommand } from "#engine/remote/commands/claude-commands.ts";
import { GrowingList } from "../../dialogs/growing-list.tsx";
import type { ClaudeCommandResult, ClaudePanelItem } from "../panel-records.ts";
import type { ClaudePanel } from "../use-claude-panel.ts";
import { Entry, entryKey } from "./entry.tsx";

/** What another tool has on the computer, for the user to choose from. */
export const ImportList = ({ answered, busy, confirmation, request }: ClaudePanel) => {
  const { t } = useLanguage();
  const { command, result } = answered;
  // The ids are stored with the result they were chosen from. Comparing results by identity drops
  // old ticks without an effect.
  const [selection, setSelection] = useState<Selection>({ result, ids: [] });
  // With a new answer the choice begins anew.
  const ids = selection.result === result ? selection.ids : [];
  const { items = [] } = result;
  // Starts from the filtered ids, so ticks from an earlier answer can't return. With ["a", "b"],
  // toggling "a" gives ["b"], and toggling it again gives ["b", "a"].
  const toggle = (id: string): void =>
    setSelection({ result, ids: ids.includes(id) ? ids.filter((other) => other !== id) : [...ids, id] });
  return (
    <>
      {items.length > 0 && (
        <div className="panel-tools">
          <button
            type="button"
            className="button button-lead"
            disabled={busy || ids.length === 0}
            onClick={() => request({ action: "apply", target: command.target, content: JSON.stringify(ids) })}
          >
            {t("导入所选项目", "Import selected items")} ({ids.length})
          </button>
        </div>
      )}
      <GrowingList
        items={items}
        keyOf={entryKey}
        query=""
        paused={busy}
        renderItem={(item) => (
          <Entry
            item={item}
            title={
              <>
                <label className="check-row">
                  <input
                    type="checkbox"
                    checked={ids.includes(item.id)}
                    disabled={busy || confirmation !== null}
                    onChange={() => toggle(item.id)}
                  />
                  <b>{item.title || item.id}</b>
                </label>
                <span className="chip">
                  <ImportScope {...item} />
                </span>
              </>
            }
          />
        )}
      />
    </>
  );
};

interface Selection {
  readonly result: ClaudeCommandResult;
  readonly ids: readonly string[];
}

/**
 * Any scope but "user", even a missing one, reads as the current project.
 */
export const ImportScope = ({ scope }: ClaudePanelItem): string => {
  const { t } = useLanguage();
  return scope === "user" ? t("个人配置", "Personal configuration") : t("当前项目", "Current project");
};

/** The entries that a command to import names. */
export const selectedImports = (
  { items = [] }: ClaudeCommandResult,
  { content = "[]" }: ClaudeCommand,
): readonly ClaudePanelItem[] => {
  // Content that isn't valid JSON throws here; absent content means no entries. The result follows
  // the order of the list, not that of the ticks.
  const ids: readonly unknown[] = JSON.parse(content);
  return items.filter(({ id }) => ids.includes(id));
};
