/*
 * Puts the management form above the searchable list of plugins and marketplaces. A press in an
 * entry fills the form with the same command that it sends, so the user can change it there and
 * run it again.
 */
import { useMemo, useState } from "react";
import { filterPanelItems, type PanelItemDescription } from "#engine/remote/commands/filter-panel-items.ts";
import { leaveText } from "#ui/store/app-store.ts";
import { GrowingList } from "../../dialogs/growing-list.tsx";
import { Entry, entryKey } from "../entries/entry.tsx";
import type { ClaudePanelItem } from "../panel-records.ts";
import type { ClaudePanel } from "../use-claude-panel.ts";
import { PluginActions } from "./plugin-actions.tsx";
import type { PluginCommand } from "./plugin-command.ts";
import { PluginManagementForm } from "./plugin-management-form.tsx";

interface PluginListProps extends ClaudePanel {
  readonly query: string;
}

export const PluginList = ({ query, ...panel }: PluginListProps) => {
  const { answered, latest, busy, request, unsaved } = panel;
  // `latest` counts only at the first render; afterwards `run` and the form itself set this.
  const [form, setForm] = useState<PluginCommand>(latest);
  const { items = noItems } = answered.result;
  const found = useMemo(() => filterPanelItems(items, query, describeItem), [items, query]);
  const run = (command: PluginCommand): void =>
    leaveText(unsaved && command.action === "configure", () => {
      setForm(command);
      request(command);
    });
  return (
    <>
      <PluginManagementForm {...panel} form={form} onChange={setForm} />
      <GrowingList
        items={found}
        keyOf={entryKey}
        query={query}
        paused={busy}
        renderItem={(item) => (
          <Entry item={item}>
            <PluginActions item={item} busy={busy} run={run} />
          </Entry>
        )}
      />
    </>
  );
};

/**
 * A `[]` written in the component would be new at each render and defeat the memo.
 */
const noItems: readonly ClaudePanelItem[] = [];

const describeItem = ({ id, title, detail }: ClaudePanelItem): PanelItemDescription => ({
  id,
  title,
  description: detail,
});
