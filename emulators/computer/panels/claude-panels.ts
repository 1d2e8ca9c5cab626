/*
 * Emulates the management panels out of fixed tables, laid over with what has been switched since.
 * A command goes by its name to a handler, or to the plain list where there is none. Handlers
 * first change the shared switches and then build the list, so that an answer already shows its
 * own change. Sign-in and report also keep a countdown between calls, so their answers depend on
 * what was asked before. Memory and diff work on the home folder instead of the tables.
 */
import { posix } from "node:path";
import type { ClaudeCommand } from "#engine/remote/commands/claude-commands.ts";
import { sha256Hex } from "#engine/shared/bytes.ts";
import { ownField } from "#engine/shared/plain-data.ts";
import type { HomeFolder } from "../home/home-folder.ts";
import { diffProject } from "../home/project-diff.ts";
import { SwitchedItems } from "./switched-items.ts";

export type ClaudePanels = (command: ClaudeCommand, directory: string) => Promise<unknown>;

/**
 * May answer directly or with a promise; the function returned at the end awaits both.
 */
type Panel = (command: ClaudeCommand, directory: string) => unknown;

/** Answers the slash commands with which Claude Code is managed. */
export const createClaudePanels = (home: HomeFolder): ClaudePanels => {
  // Belongs to this one call of createClaudePanels, as do the sign-in and the report below:
  // another call starts from the tables again.
  const switched = new SwitchedItems();
  // A switched status wins over the one in the table. A panel without a table gives an empty list,
  // not an error.
  const list = (panel: string) =>
    (items[panel] ?? []).map(([id, title, status, detail]) => ({
      id,
      title,
      detail,
      repositoryUrl: panel === "plugin" ? `https://example.com/${title}` : undefined,
      status: switched.statusOf(panel, id) ?? status,
    }));
  const statusAfter: Readonly<Record<string, string>> = {
    enable: "enabled",
    disable: "disabled",
    reconnect: "connected",
    select: "enabled",
    stop: "stopped",
    install: "enabled",
    uninstall: "available",
  };
  /** The list, after whatever was to be switched in it. */
  const switchAndList: Panel = ({ name, action = "list", target = "all" }) => {
    // Undefined for an action such as "list", which then switches nothing. Without a target, a
    // switching action applies to the whole panel, because target falls back to "all".
    const status = statusAfter[action];
    if (status) switched.switch(name, target, status);
    return { items: list(name) };
  };

  /** The server that is being signed in to, and how often that was asked about. */
  let signIn: { readonly server: string; readonly checks: number } | null = null;
  // Counts the questions after "login" until the sign-in succeeds: "login" sets 0, three times
  // "login-status" make 1, 2 and 3, and the third reports it done. "login-submit" is done at once,
  // whatever the count.
  const answerSignIn: Panel = ({ name, action, target = "" }) => {
    if (action === "login") signIn = { server: target, checks: 0 };
    else if (action === "login-cancel") signIn = null;
    else if (signIn) signIn = { ...signIn, checks: signIn.checks + 1 };
    // Nobody is signing in, or it was just called off: the answer has no loginId, and nothing is
    // switched.
    if (!signIn) return { items: list(name) };
    const { server, checks } = signIn;
    const loginDone = action === "login-submit" || checks >= 3;
    // Must come before the list is built, or the answer would say loginDone beside a server that
    // still needs its sign-in.
    if (loginDone) switched.switch(name, server, "connected");
    return { items: list(name), loginId: server, url: "https://example.com/authorize", loginDone };
  };

  // Cases that return are complete answers. Other actions, and an install that has been approved,
  // leave the switch and change the status below.
  const plugin: Panel = async (command) => {
    const { action = "list", target = "", acceptCommand, content } = command;
    switch (action) {
      case "list":
        // "list" and "available" share one table and split it by status, so an uninstalled plugin
        // moves from the first to the second.
        return { items: list("plugin").filter(({ status }) => status !== "available") };
      case "available":
        return { items: list("plugin").filter(({ status }) => status === "available") };
      case "marketplace-list":
        return { items: [{ id: "emulated", title: "emulated", status: "marketplace" }] };
      case "configure":
        return content ? { text: "Saved" } : { content: '{ "metres": true }' };
      case "install": {
        const shell = `npm install ${target}`;
        // Installing takes two requests. The first gets the command and its digest for approval;
        // the second must bring that digest as acceptCommand. As the digest covers the target,
        // approval for one plugin does not install another.
        const sha256 = await sha256Hex(new TextEncoder().encode(shell));
        if (acceptCommand !== sha256) return { approval: { command: shell, sha256 } };
      }
    }
    // Called for the switching alone; its list is dropped. It takes no notice of the directory, so
    // an empty one will do.
    switchAndList(command, "");
    return { text: `${action} ${target} (emulated)` };
  };

  // A save must carry the revision that an earlier read gave out, which is the digest of the
  // content at that time.
  const memory: Panel = async ({ action, target = "", content = "", revision }, directory) => {
    if (action === "read" || action === "save") {
      // Saving reads as well, to compare revisions. If this read fails, nothing is written.
      const known = await home.read(target, directory);
      const knownRevision = await sha256Hex(known);
      if (action === "read") return { content: String(known), revision: knownRevision };
      if (revision !== knownRevision) throw new Error("文件已在别处修改 / The file was changed elsewhere");
      await home.write(target, content, directory);
      return { text: "Saved", items: memoryFiles(directory) };
    }
    // Keeps the bare action word, "enable" or "disable", not a status from statusAfter. The
    // comparison below relies on that, and counts memory as enabled until it is first switched.
    if (action === "enable" || action === "disable") switched.switch("memory", "auto", action);
    return { items: memoryFiles(directory), autoMemoryEnabled: switched.statusOf("memory", "auto") !== "disable" };
  };

  let reportChecks = 0;
  // "generate" sets 4 and answers that it runs. Three polls bring it to 3, 2 and 1, still running;
  // the fourth reaches 0 and gets the report. Only polls count down.
  const insights: Panel = ({ action }) => {
    if (action === "generate") reportChecks = 4;
    if (action === "cancel") reportChecks = 0;
    if (action === "poll") reportChecks -= 1;
    if (reportChecks > 0) return { operationId: "report", running: true };
    return action === "poll" ? { reportHtml } : {};
  };

  // Only panels that need more than a list to switch have an entry; "hooks" or "output-style", for
  // example, do without.
  const panels: Readonly<Record<string, Panel>> = {
    catalog: () => ({ commands }),
    mcp: (command, directory) =>
      (command.action?.startsWith("login") ? answerSignIn : switchAndList)(command, directory),
    plugin,
    memory,
    insights,
    // Looking at output switches nothing, so the task keeps its status.
    tasks: (command, directory) =>
      command.action === "output"
        ? { items: list("tasks"), text: "3.1 m\n3.0 m\n2.8 m" }
        : switchAndList(command, directory),
    advisor: ({ target }) => ({
      choices: ["opus", "sonnet", "off"].map((value) => ({ value, label: value })),
      text: target,
    }),
    diff: async (_command, directory) => ({ diff: await diffProject(home, directory) }),
    export: () => ({ content: "You: Hello\n\nClaude: This conversation is emulated.\n" }),
    "reload-plugins": () => ({ text: "Plugins reloaded (emulated)" }),
    "reload-skills": () => ({ text: "Skills reloaded (emulated)" }),
  };

  // Being async, it also turns an error that a handler throws directly into a rejected promise.
  return async (command, directory) => await (ownField(panels, command.name) ?? switchAndList)(command, directory);
};

/**
 * The id is the path itself, joined with forward slashes on whatever system the emulator runs.
 */
const memoryFiles = (directory: string) => [
  { id: posix.join(directory, "AGENTS.md"), title: "AGENTS.md", scope: "project" },
];

/** Of each panel: id, title, status, detail. */
const items: Readonly<Record<string, readonly (readonly [string, string, string?, string?])[]>> = {
  mcp: [
    ["tide-gauge", "tide-gauge", "connected", "read, history (emulated)"],
    ["harbour-log", "harbour-log", "disabled"],
    ["archive", "archive", "needs-auth"],
  ],
  plugin: Array.from({ length: 100 }, (_, index) => [
    ...([`plugin-${index}@emulated`, `plugin-${index}`, index < 3 ? "enabled" : "available"] as const),
    "An emulated plugin",
  ]),
  hooks: [["before-edit", "PreToolUse", "enabled", "python -m pytest"]],
  "output-style": [
    ["default", "Default", "enabled"],
    ["explanatory", "Explanatory"],
  ],
  tasks: [["watch", "Watch the gauge", "running", "python watch.py"]],
  import: [
    ["settings", "Settings of another tool"],
    ["guidance", "AGENTS.md"],
  ],
  autocompact: [["window", "Auto-compact window", undefined, "auto"]],
  design: [["access", "Agent access", "disabled"]],
  "list-agents": [["reviewer", "reviewer", undefined, "Reads changes (emulated)"]],
};

/** Among them two that phones do not show. */
const commands = [
  {
    name: "tide-report",
    aliases: ["tides"],
    description: "Write a report on the tide (emulated)",
    argumentHint: "[day]",
  },
  { name: "vim", aliases: [], description: "Switch the keys of the terminal", argumentHint: "" },
  { name: "_internal", aliases: [], description: "Nobody's business", argumentHint: "" },
];

/** The script in it must not run. */
const reportHtml = `<h1>Usage (emulated)</h1><p id="fact">12 conversations</p>
<script>document.getElementById("fact").textContent = "A script of the report has run";</script>`;
