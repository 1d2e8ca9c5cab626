/*
 * Gathers what can be typed after a slash for Claude Code into one list and hands it to the shared
 * slash menu. The list joins fixed commands, commands synced from the computer and the status
 * dialog; an entry either acts here through its `run` or is marked as a message. Commands that
 * need a dialog open one of three panels, which share a scope made of canvas, computer and draft
 * key. The returned `panel` draws these together with the menu's own panel and a notice about a
 * failed sync.
 */
import type { RefObject } from "react";
import { translateError } from "#engine/language/translate-error.ts";
import { useLanguage } from "#engine/language/use-language.ts";
import {
  claudeMessageCommands,
  claudePanelCommands,
  claudeRemovedCommands,
  claudeTypedCommands,
} from "#engine/remote/commands/claude-command-kinds.ts";
import { parseClaudeSlashArguments } from "#engine/remote/commands/claude-slash.ts";
import { useClaudeCommandPanel } from "#ui/agent/claude-panel/use-claude-command-panel.tsx";
import { useClaudeInfoPanel } from "#ui/agent/dialogs/claude-info-panel.tsx";
import { useStatusDialog } from "#ui/agent/dialogs/status-dialog.tsx";
import type { SlashCommand } from "#ui/agent/slash/slash-command.ts";
import { type SlashCommandMenu, useSlashCommands } from "#ui/agent/slash/use-slash-commands.tsx";
import { NoticeLine } from "#ui/shared/panel/notice-line.tsx";
import { appStore, setBanner, useAppStore } from "#ui/store/app-store.ts";
import { cleanErrorMessage } from "#ui/store/error-text.ts";
import type { SendResult } from "#ui/store/sending/send-types.ts";
import { isPlaceholder } from "#ui/store/sending/sent-card.ts";
import { useCommandDraft } from "../../agent/commands/use-command-draft.ts";
import { agentTargetStore, useAgentTarget } from "../../agent/target/agent-target.ts";
import { useIsSending } from "../../draft/draft-store.ts";
import { requestClaudeInformation } from "../claude-requests.ts";
import { useClaudeStatus } from "./claude-status.ts";
import {
  hasConversation,
  needsNoPanel,
  openUsageCredits,
  runClaudeCommand,
  runClaudeCompact,
} from "./run-claude-commands.ts";
import { useSyncedCommands } from "./use-synced-commands.ts";

interface ClaudeCommandsOptions {
  readonly field: RefObject<HTMLTextAreaElement | null>;
  readonly resolveSkill: (name: string, args: string) => Promise<boolean>;
  readonly onSent: ((sent: SendResult) => void) | undefined;
  /** Lets the user choose a conversation of the computer's history, to be exported with these arguments. */
  readonly chooseExport: (typed: string) => void;
}

interface ClaudeCommandMenu extends SlashCommandMenu {
  /** Without a command in the field. Why no panel opens, the banner says. */
  readonly openPanel: (name: string, typed: string) => void;
}

/** What can be typed for Claude Code after a slash, with all the dialogs that it opens. */
export const useClaudeCommands = (options: ClaudeCommandsOptions): ClaudeCommandMenu => {
  const { field, resolveSkill, onSent, chooseExport } = options;
  const { t } = useLanguage();
  // Without a canvas the part before the slash stays empty, so the key still tells one computer
  // from another: canvas "sea" on computer "c1" gives "sea/c1", no canvas gives "/c1".
  const place = useAppStore(({ currentCanvasId, claudeComputer }) => `${currentCanvasId ?? ""}/${claudeComputer}`);
  const draft = useCommandDraft();
  // Narrower than `place`: dialogs and synced commands belong to one draft, while the menu below
  // is scoped to canvas and computer only.
  const panelScope = `${place}/${draft.key}`;
  const ready = useAgentTarget(({ target }) => target?.ready === true);
  const isOnItsWay = useAppStore((state) => isPlaceholder({ id: state.selectedNodeId ?? "" }));
  // Nothing is synced while the selected card is a placeholder. Once a real card takes its place,
  // `ready` turns true and the sync starts by itself. A lone "/" counts as asking for the list.
  const synced = useSyncedCommands(panelScope, { ready: ready && !isOnItsWay, isAsked: draft.text === "/" });
  const info = useClaudeInfoPanel(panelScope, requestClaudeInformation);
  const panels = useClaudeCommandPanel(panelScope, requestClaudeInformation);
  const status = useStatusDialog("Claude Code", panelScope, useClaudeStatus());

  // The order of the cases matters. Usage credits and an export without a conversation are handled
  // before the arguments are parsed; for the rest the parsed command decides whether it runs at
  // once or opens a panel with the typed text.
  const runPanelCommand = (name: string, typed: string): unknown => {
    if (name === "usage-credits") return openUsageCredits(typed);
    if (name === "export" && !hasConversation()) {
      assertExportPossible();
      return chooseExport(typed);
    }
    const command = parseClaudeSlashArguments(name, typed);
    return needsNoPanel(command) ? runClaudeCommand(command, typed) : panels.open(name, typed);
  };
  // Throws instead of returning a result, so that `chooseExport` is not reached. It is declared
  // after its caller, which works because commands run only after the hook has finished.
  const assertExportPossible = (): void => {
    if (appStore.getState().nodes.size > 0) {
      throw new Error(t("请先选择要导出的 Claude Code 方框。", "Select the Claude Code card to export first."));
    }
    // Reached only on a canvas without cards, where the conversation has to come from a computer's
    // history.
    if (!agentTargetStore.getState().target?.device) {
      throw new Error(t("请先选择保存会话的执行电脑。", "Choose the computer containing the conversation first."));
    }
  };

  const commands: readonly SlashCommand[] = [
    { name: "compact", openOnSelect: true, run: (typed) => runClaudeCompact(typed, onSent) },
    { name: "context", openOnSelect: true, run: (typed) => info.open("context", typed) },
    { name: "usage", openOnSelect: true, run: (typed) => info.open("usage", typed) },
    ...claudePanelCommands.map((name) => ({
      name,
      openOnSelect: true,
      run: (typed: string) => runPanelCommand(name, typed),
    })),
    ...claudeMessageCommands.map((name) => ({ name, isMessage: true as const })),
    ...synced.commands,
    { name: "status", openOnSelect: true, run: status.open },
  ];
  const menu = useSlashCommands({
    engine: "claude-code",
    scope: place,
    disabled: useIsSending(),
    draft,
    field,
    commands,
    removedCommands: claudeRemovedCommands,
    messageWords: claudeTypedCommands,
    resolveSkill,
  });
  return {
    ...menu,
    // Called from outside the menu, so an error thrown while opening is caught here and shown in
    // the banner.
    openPanel: (name, typed) => {
      try {
        panels.open(name, typed);
      } catch (error) {
        setBanner(cleanErrorMessage(error));
      }
    },
    panel: (
      <>
        {synced.error !== null && draft.text && (
          <NoticeLine
            button={
              <button type="button" className="button" onClick={synced.retry}>
                {t("重试", "Retry")}
              </button>
            }
          >
            {t("命令同步失败：", "Command sync failed: ") + translateError(synced.error)}
          </NoticeLine>
        )}
        {menu.panel}
        {info.panel}
        {panels.panel}
        {status.panel}
      </>
    ),
  };
};
