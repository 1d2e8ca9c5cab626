/*
 * Emulates the panels as lists whose items carry their own buttons. A request first switches its
 * target, and the list is then built from the table and the switches, so that status and button
 * fit the new state. Some commands add a field of their own to that panel. A place marked odd gets
 * strange answers instead, to show how a phone copes with them.
 */
import type { CodexPanelCommand, CommandPanelRequest, PanelAction } from "#engine/remote/commands/codex-panels.ts";
import { commandPanelLabel, languagePicker } from "#engine/remote/commands/panel-labels.ts";
import type { HomeFolder } from "../home/home-folder.ts";
import { diffProject } from "../home/project-diff.ts";
import { SwitchedItems } from "./switched-items.ts";

/** Answers the slash commands with which Codex is managed; not "voice", which is a conversation. */
export type CodexPanels = (request: CommandPanelRequest, place: PanelPlace) => Promise<object>;

export interface PanelPlace {
  /**
   * Matters to "diff" alone.
   */
  readonly directory: string;
  /**
   * Chooses the answers of oddPanel.
   */
  readonly isOdd: boolean;
}

/**
 * The switches live as long as the returned function, and a second call shares none of them.
 */
export const createCodexPanels = (home: HomeFolder): CodexPanels => {
  const switched = new SwitchedItems();

  // Derives each button from the status: "untrusted" offers "trust", after which the status is
  // "trusted", which has no next action, so the button goes.
  const list = ({ command, language }: CommandPanelRequest) =>
    (items[command] ?? []).map(([id, title, firstStatus, description]) => {
      const status = switched.statusOf(command, id) ?? firstStatus;
      // Undefined for a status such as "connected" or "managed"; the item then has an empty list
      // of actions.
      const action = nextAction[status];
      const label = action && labelOf(action, language);
      // Only stopping asks back, with the button's label and the item's title. Other actions get
      // no confirm field at all.
      const confirm = action === "stop" ? { confirm: `${label}: ${title}?` } : {};
      return {
        id,
        title,
        description,
        links: [{ label: "example.com", url: `https://example.com/${id}` }],
        fields: [{ label: languagePicker(language)("状态", "Status"), value: commandPanelLabel(status, language) }],
        actions: action ? [{ label, action, target: id, revision: "1", ...confirm }] : [],
      };
    });

  return async (request, { directory, isOdd }) => {
    const { command, action = "read", target = "", language } = request;
    const pick = languagePicker(language);
    // "read" and "reload" have no entry and change nothing.
    const status = statusAfter[action];
    if (status) switched.switch(command, target, status);
    // Comes after the switching, so a switch made here still shows once the place is no longer
    // odd.
    if (isOdd) return oddPanel(command);
    const panel = { title: `/${command} (${pick("模拟", "emulated")})`, items: list(request) };
    if (command === "diff") return { ...panel, diff: await diffProject(home, directory) };
    // A missing or unknown period falls back to the cumulative figure.
    if (command === "usage") return { ...panel, description: usage[target] ?? usage.cumulative };
    if (command === "feedback") {
      return {
        ...panel,
        feedback: true,
        ...(action === "send" && { description: pick("没有发给任何人。", "Sent to nobody.") }),
      };
    }
    // The switch above has already set the item to "connected", so the list beside this address
    // shows the sign-in as complete.
    if (action === "login") return { ...panel, url: "https://example.com/authorize" };
    if (command !== "plugins" || action === "read" || action === "reload") return panel;
    // Of a list that is long to send, only what has changed, and without its links.
    const changed = panel.items.filter(({ id }) => id === target).map((item) => ({ ...item, links: undefined }));
    // Marks the list as a part, to be merged and not to replace the whole. Enabling "plugin-5"
    // sends that one item instead of 120; an unknown target sends none.
    return { ...panel, items: changed, partialItems: true };
  };
};

/** The phone has no names for these two. */
const labelOf = (action: PanelAction, language: CommandPanelRequest["language"]): string => {
  // Takes the Chinese wording first, then the English.
  const pick = languagePicker(language);
  if (action === "trust") return pick("信任", "Trust");
  return action === "import" ? pick("导入", "Import") : commandPanelLabel(action, language);
};

/** What another version, or a server that means ill, might send. */
const oddPanel = (command: CodexPanelCommand): object => {
  // Reaches the caller as a rejected promise, since the function that calls this is async.
  if (command === "ps") throw new Error("method not found");
  if (command === "diff") {
    const counts = { additions: 0, deletions: 0, hunks: [] };
    const files = [
      { path: "large.csv", status: "M", truncated: true, ...counts },
      { path: "locked.txt", oldPath: "open.txt", status: "R", error: "Permission denied", ...counts },
    ];
    // Claims 120 files but lists two: one cut short, one that could not be read.
    return { items: [], diff: { totalFiles: 120, files } };
  }
  // No title and no items, and an address that is a script instead of a page.
  if (command !== "plugins") return { url: "javascript:alert(1)" };
  const links = [{ label: "A page", url: "javascript:alert(1)" }];
  // Far more items than the ordinary list has, each with the script as its link.
  return { items: Array.from({ length: 2_000 }, (_, index) => ({ id: `${index}`, title: `Plugin ${index}`, links })) };
};

/**
 * By current status, the one action that the button offers.
 */
const nextAction: Readonly<Record<string, PanelAction>> = {
  enabled: "disable",
  disabled: "enable",
  available: "install",
  untrusted: "trust",
  running: "stop",
  "needs-auth": "login",
  pending: "import",
};

/**
 * By action, the status it leaves behind. With nextAction it closes a circle: "enabled" offers
 * "disable", which gives "disabled", which offers "enable".
 */
const statusAfter: Readonly<Partial<Record<PanelAction, string>>> = {
  enable: "enabled",
  disable: "disabled",
  install: "enabled",
  uninstall: "available",
  trust: "trusted",
  stop: "stopped",
  login: "connected",
  import: "completed",
};

const usage: Readonly<Record<string, string>> = {
  daily: "Today: 18,000 tokens",
  weekly: "This week: 240,000 tokens",
  cumulative: "So far: 1,900,000 tokens",
};

/** Of each panel: id, title, status, description. */
const items: Partial<Record<CodexPanelCommand, readonly (readonly [string, string, string, string?])[]>> = {
  mcp: [
    ["tide-gauge", "tide-gauge", "connected", "read, history"],
    ["archive", "archive", "needs-auth"],
  ],
  ps: [["watch", "python watch.py", "running", "/home/emulated/tide-table, 0.3% CPU"]],
  plugins: Array.from({ length: 120 }, (_, index) => [
    ...([`plugin-${index}`, `Plugin ${index}`, index < 3 ? "enabled" : "available"] as const),
    "An emulated plugin",
  ]),
  experimental: [["parallel", "Parallel work", "disabled", "Beta"]],
  "debug-config": [["config.toml", "config.toml", "managed", 'model = "gpt-5.5-codex"']],
  hooks: [["before-edit", "before-edit", "untrusted", "python -m pytest"]],
  memories: [["use", "Use memories", "enabled", "For new sessions"]],
  personality: [["friendly", "Friendly", "disabled", "For new sessions"]],
  import: [["guidance", "AGENTS.md", "pending", "From another tool"]],
};
