import { remoteFailures } from "#engine/language/failures/remote-failures.ts";
import { type PanelAction, panelActions } from "#engine/remote/commands/codex-panels.ts";
import { createError } from "#engine/shared/failures.ts";
import { readFlag, readListOf, readOneOf, readOr, readRecord, readText } from "#engine/shared/read-data.ts";
import { type DiffData, readDiff } from "../dialogs/diff/diff-data.ts";
import { type PanelLink, readPanelLink } from "../dialogs/panel-links.tsx";

/** What a computer shows for one of Codex's own commands. The phone knows nothing of what stands in it. */
export interface CommandPanel {
  readonly items: readonly CommandPanelItem[];
  readonly title?: string | undefined;
  readonly description?: string | undefined;
  /** For the whole panel. */
  readonly actions?: readonly CommandPanelAction[] | undefined;
  /** The user may write to the makers of Codex. */
  readonly feedback?: boolean | undefined;
  /** Where the user signs in to something. */
  readonly url?: string | undefined;
  readonly diff?: DiffData | undefined;
  /** Only the items that have changed are listed. */
  readonly partialItems?: boolean | undefined;
}

export interface CommandPanelItem {
  readonly id: string;
  readonly title: string;
  readonly description?: string | undefined;
  readonly fields?: readonly PanelField[] | undefined;
  /** Shown as it was written. */
  readonly text?: string | undefined;
  readonly links?: readonly PanelLink[] | undefined;
  readonly actions?: readonly CommandPanelAction[] | undefined;
}

interface PanelField {
  readonly label: string;
  readonly value: string;
}

export interface CommandPanelAction {
  readonly label: string;
  readonly action: PanelAction;
  /** Mostly the id of an item. */
  readonly target?: string | undefined;
  readonly revision?: string | undefined;
  /** What to ask first. */
  readonly confirm?: string | undefined;
}

const readActions = readListOf(
  readRecord<CommandPanelAction>(
    { label: readText, action: readOneOf(panelActions) },
    { target: readText, revision: readText, confirm: readText },
  ),
);

const readItem = readRecord<CommandPanelItem>(
  { id: readText, title: readOr(readText, "") },
  {
    description: readText,
    fields: readListOf(readRecord<PanelField>({ label: readText, value: readText }, {})),
    text: readText,
    links: readListOf(readPanelLink),
    actions: readActions,
  },
);

const readPanel = readRecord<CommandPanel>(
  { items: readOr(readListOf(readItem), []) },
  {
    title: readText,
    description: readText,
    actions: readActions,
    feedback: readFlag,
    url: readText,
    diff: readDiff,
    partialItems: readFlag,
  },
);

export const parseCommandPanel = (answer: unknown): CommandPanel => {
  const panel = readPanel(answer);
  if (!panel) throw createError(remoteFailures.noCommandResult);
  return panel;
};
