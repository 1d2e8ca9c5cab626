/*
 * Assembles the slash commands of Codex: those that start a turn, those that open a panel, and the
 * status. The list goes to `useSlashCommands`, which makes the menu, and the dialogs are rendered
 * beside that menu's own panel. A command that cannot run throws, and the dialogs are bound to a
 * scope that is narrower than the menu's.
 */
import type { RefObject } from "react";
import { codexRemovedCommands } from "#engine/remote/commands/claude-command-kinds.ts";
import { type CodexPanelCommand, offeredCodexPanels } from "#engine/remote/commands/codex-panels.ts";
import { useCodexCommandPanel } from "#ui/agent/codex-panel/use-codex-command-panel.tsx";
import { useReviewDialog } from "#ui/agent/dialogs/review-dialog.tsx";
import { useStatusDialog } from "#ui/agent/dialogs/status-dialog.tsx";
import type { SlashCommand } from "#ui/agent/slash/slash-command.ts";
import { type SlashCommandMenu, useSlashCommands } from "#ui/agent/slash/use-slash-commands.tsx";
import { useAppStore } from "#ui/store/app-store.ts";
import { useCommandDraft } from "../../agent/commands/use-command-draft.ts";
import { useIsSending } from "../../draft/draft-store.ts";
import { useCodexStatus } from "./codex-status.ts";
import {
  assertCodexCommandReady,
  type OnSent,
  runCodexCompact,
  runCodexInit,
  startCodexReview,
} from "./codex-turn-commands.ts";
import { runCodexCommandPanel } from "./selected-codex.ts";

interface CodexCommandsOptions {
  readonly field: RefObject<HTMLTextAreaElement | null>;
  readonly resolveSkill: (name: string, args: string) => Promise<boolean>;
  readonly onSent: OnSent;
}

/** What can be typed for Codex after a slash, with all the dialogs that it opens. */
export const useCodexCommands = ({ field, resolveSkill, onSent }: CodexCommandsOptions): SlashCommandMenu => {
  // Before there is a canvas, the chosen computer is part of the scope, so choosing another one
  // changes it.
  const place = useAppStore(({ currentCanvasId, codexComputer }) => currentCanvasId ?? `draft/${codexComputer}`);
  const draft = useCommandDraft();
  // Adds the draft to the place, so dialogs opened for one draft do not carry over to another on
  // the same canvas.
  const panelScope = `${place}/${draft.key}`;
  const panels = useCodexCommandPanel(panelScope, runCodexCommandPanel);
  const review = useReviewDialog(panelScope, (target) => startCodexReview(target, onSent));
  const status = useStatusDialog("Codex", panelScope, useCodexStatus());

  const commands: readonly SlashCommand[] = [
    { name: "init", run: (typed) => runCodexInit(typed, onSent) },
    {
      name: "review",
      // The guard comes before the dialog, so that nobody fills in a review that would be refused.
      // `start` asks it again on sending.
      run: (typed) => {
        assertCodexCommandReady();
        return review.open(typed);
      },
    },
    { name: "compact", run: (typed) => runCodexCompact(typed, onSent) },
    ...offeredCodexPanels.map((name) => ({
      name,
      run: (typed: string) => {
        // "/usage weekly" passes and "/usage hourly" throws. A panel without an entry in
        // `panelArguments` takes no argument at all.
        if (typed && !panelArguments[name]?.includes(typed)) throw new Error(`/${name}: invalid arguments`);
        // Only usage hands its argument to the panel; without one it gets undefined, not an empty
        // string.
        panels.open(name, name === "usage" && typed ? typed : undefined);
      },
    })),
    { name: "status", run: status.open },
  ];
  const menu = useSlashCommands({
    engine: "codex",
    scope: place,
    disabled: useIsSending(),
    draft,
    field,
    commands: commands.map((command) => ({ ...command, openOnSelect: true })),
    removedCommands: codexRemovedCommands,
    resolveSkill,
  });
  // Replaces the menu's panel with one that holds it and the three dialogs, so the caller has a
  // single thing to render.
  return {
    ...menu,
    panel: (
      <>
        {menu.panel}
        {status.panel}
        {panels.panel}
        {review.panel}
      </>
    ),
  };
};

/**
 * Stands below its use, which is fine because it is read only when a command runs, long after the
 * module has loaded.
 */
const panelArguments: Partial<Record<CodexPanelCommand, readonly string[]>> = {
  mcp: ["verbose"],
  usage: ["daily", "weekly", "cumulative"],
};
