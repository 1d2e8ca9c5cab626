/*
 * Draws the dialog for one of Claude Code's own commands. A single call of useClaudePanel yields
 * the panel object, which is spread into the controls, wait notice, confirmation, notices, list
 * and answer parts, so they share one state and send their commands through it. The name in
 * firstCommand picks the controls and the list; only the search text is kept here.
 */
import { type ComponentType, useState } from "react";
import { useLanguage } from "#engine/language/use-language.ts";
import { leaveText } from "#ui/store/app-store.ts";
import { closeButton, PanelDialog } from "../dialogs/panel-dialog.tsx";
import { PanelSearch } from "../dialogs/panel-search.tsx";
import { AnswerNotices, AnswerParts } from "./answer/answer-parts.tsx";
import { ClaudeConfirmation } from "./claude-confirmation.tsx";
import { ClaudeWaitNotice } from "./claude-wait-notice.tsx";
import { EntryList } from "./entries/entry-list.tsx";
import { ImportList } from "./entries/import-list.tsx";
import { panelControls } from "./panel-controls.tsx";
import { PluginList } from "./plugins/plugin-list.tsx";
import { type ClaudePanel, type ClaudePanelOptions, useClaudePanel } from "./use-claude-panel.ts";
import "./claude-panel.css";

interface ClaudeCommandPanelProps extends ClaudePanelOptions {
  readonly onClose: () => void;
}

export const ClaudeCommandPanel = ({ onClose, ...options }: ClaudeCommandPanelProps) => {
  const { t } = useLanguage();
  const panel = useClaudePanel(options);
  // Only the plugin panel offers a search, so for other names this stays empty.
  const [query, setQuery] = useState("");
  const { name } = options.firstCommand;
  const isPlugin = name === "plugin";
  // Undefined for a name without controls of its own; the tools slot then stays empty.
  const Controls = panelControls[name];
  // For example "import" gives ImportList, while "mcp" has no entry in lists and falls back to
  // EntryList.
  const List = lists[name] ?? EntryList;
  return (
    <PanelDialog
      className={isPlugin ? "claude-panel is-searchable" : "claude-panel"}
      data-panel={name}
      aria-label={`Claude Code /${name}`}
      title={name === "diff" ? t("代码改动 · /diff", "Code changes · /diff") : `Claude Code · /${name}`}
      initialFocus={isPlugin ? ".search-field > input" : closeButton}
      busy={panel.busy}
      onRefresh={() => panel.request({})}
      search={isPlugin && <PanelSearch label={t("搜索插件", "Search plugins")} pauseMs={0} onSearch={setQuery} />}
      tools={Controls && <Controls {...panel} />}
      progress={panel.busy && <ClaudeWaitNotice {...panel} />}
      error={panel.error}
      notices={
        <>
          <ClaudeConfirmation {...panel} />
          <AnswerNotices {...panel} />
        </>
      }
      unsaved={panel.unsaved}
      onClose={() => leaveText(panel.unsaved, onClose)}
    >
      <div className="panel-body">
        <List {...panel} query={query} />
        <AnswerParts {...panel} />
      </div>
    </PanelDialog>
  );
};

/**
 * EntryList and ImportList receive the query too but don't read it.
 */
interface ListProps extends ClaudePanel {
  readonly query: string;
}

/** Where the usual rows do not do. */
const lists: Readonly<Record<string, ComponentType<ListProps>>> = { import: ImportList, plugin: PluginList };
