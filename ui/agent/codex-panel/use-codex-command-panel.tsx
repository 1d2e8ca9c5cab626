import { useLanguage } from "#engine/language/use-language.ts";
import type { CodexPanelCommand } from "#engine/remote/commands/codex-panels.ts";
import { lateCode, OnDemand } from "#ui/store/on-demand.tsx";
import { type CommandDialog, useOpening } from "../dialogs/command-dialog.ts";
import type { PanelOpening, RunPanel } from "./codex-command-panel.tsx";

export const codexPanelCode = lateCode(() => import("./codex-command-panel.tsx"));

/** Shows what a computer answers to Codex's own commands, such as /mcp. `runPanel` fails with what is to be shown. */
export const useCodexCommandPanel = (
  scopeKey: string,
  runPanel: RunPanel,
): CommandDialog<[command: CodexPanelCommand, usageView?: string]> => {
  // A panel comes in the language that it was asked for.
  const { language } = useLanguage();
  const { content, open, close } = useOpening<PanelOpening>(`${language}/${scopeKey}`);
  return {
    open: (command, usageView) => void open({ command, usageView }),
    panel: content && (
      <OnDemand code={codexPanelCode} onFailure={close}>
        {({ CodexCommandPanel }) => <CodexCommandPanel {...content} runPanel={runPanel} onClose={close} />}
      </OnDemand>
    ),
  };
};
