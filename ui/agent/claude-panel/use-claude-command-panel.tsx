import { useLanguage } from "#engine/language/use-language.ts";
import type { ClaudeCommand } from "#engine/remote/commands/claude-commands.ts";
import { parseClaudeSlashArguments } from "#engine/remote/commands/claude-slash.ts";
import { useScopedRequest } from "#ui/shared/requests/use-scoped-request.ts";
import { lateCode, OnDemand } from "#ui/store/on-demand.tsx";
import type { AskClaude } from "../dialogs/claude-info-panel.tsx";
import { type CommandDialog, useOpening } from "../dialogs/command-dialog.ts";

export const claudePanelCode = lateCode(() => import("./claude-command-panel.tsx"));

/**
 * Shows what a computer answers to Claude Code's own commands, such as /plugin. A command that changes something there runs
 * to its end after the dialog has closed, and until then no other opens.
 */
export const useClaudeCommandPanel = (
  scopeKey: string,
  ask: AskClaude,
): CommandDialog<[name: string, typed: string]> => {
  // A panel comes in the language that it was asked for.
  const { language, t } = useLanguage();
  const scope = `${language}/${scopeKey}`;
  const request = useScopedRequest(scope, { oneAtATime: true });
  const { content: command, open, close } = useOpening<ClaudeCommand>(scope);
  return {
    open: (name, typed) => {
      if (request.isUnderWay()) {
        throw new Error(t("请等待当前操作完成。", "Wait for the current operation to finish."));
      }
      open(parseClaudeSlashArguments(name, typed));
    },
    panel: command && (
      <OnDemand code={claudePanelCode} onFailure={close}>
        {({ ClaudeCommandPanel }) => (
          <ClaudeCommandPanel
            firstCommand={command}
            ask={ask}
            request={request}
            onClose={() => {
              request.drop();
              close();
            }}
          />
        )}
      </OnDemand>
    ),
  };
};
