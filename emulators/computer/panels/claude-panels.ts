import { posix } from "node:path";
import type { ClaudeCommand } from "#engine/remote/commands/claude-commands.ts";
import { sha256Hex } from "#engine/shared/bytes.ts";
import { ownField } from "#engine/shared/plain-data.ts";
import type { HomeFolder } from "../home/home-folder.ts";
import { diffProject } from "../home/project-diff.ts";
import { SwitchedItems } from "./switched-items.ts";

export type ClaudePanels = (command: ClaudeCommand, directory: string) => Promise<unknown>;

type Panel = (command: ClaudeCommand, directory: string) => unknown;

/** Answers the slash commands with which Claude Code is managed. */
export const createClaudePanels = (home: HomeFolder): ClaudePanels => {
  const switched = new SwitchedItems();
  const list = (panel: string) =>
    (items[panel] ?? []).map(([id, title, status, detail]) => ({
      ...{ id, title, detail, repositoryUrl: panel === "plugin" ? `https://example.com/${title}` : undefined },
      status: switched.statusOf(panel, id) ?? status,
    }));
  const statusAfter: Readonly<Record<string, string>> = {
    ...{ enable: "enabled", disable: "disabled", reconnect: "connected", select: "enabled", stop: "stopped" },
    ...{ install: "enabled", uninstall: "available" },
  };
  /** The list, after whatever was to be switched in it. */
  const switchAndList: Panel = ({ name, action = "list", target = "all" }) => {
    const status = statusAfter[action];
    if (status) switched.switch(name, target, status);
    return { items: list(name) };
  };

  let signInChecks = 0;
  const signIn: Panel = ({ name, action, target }) => {
    signInChecks = action === "login" ? 0 : signInChecks + 1;
    const loginDone = action === "login-submit" || signInChecks >= 3;
    if (loginDone) switched.switch(name, "archive", "connected");
    return { items: list(name), loginId: target, url: "https://example.com/authorize", loginDone };
  };

  const plugin: Panel = async (command) => {
    const { action = "list", target = "", acceptCommand, content } = command;
    switch (action) {
      case "list":
        return { items: list("plugin").filter(({ status }) => status !== "available") };
      case "available":
        return { items: list("plugin").filter(({ status }) => status === "available") };
      case "marketplace-list":
        return { items: [{ id: "emulated", title: "emulated", status: "marketplace" }] };
      case "configure":
        return content ? { text: "Saved" } : { content: '{ "metres": true }' };
      case "install": {
        const shell = `npm install ${target}`;
        const sha256 = await sha256Hex(new TextEncoder().encode(shell));
        if (acceptCommand !== sha256) return { approval: { command: shell, sha256 } };
      }
    }
    switchAndList(command, "");
    return { text: `${action} ${target} (emulated)` };
  };

  const memory: Panel = async ({ action, target = "", content = "", revision }, directory) => {
    if (action === "read" || action === "save") {
      const known = await home.read(target, directory);
      const knownRevision = await sha256Hex(known);
      if (action === "read") return { content: String(known), revision: knownRevision };
      if (revision !== knownRevision) throw new Error("文件已在别处修改 / The file was changed elsewhere");
      await home.write(target, content, directory);
      return { text: "Saved", items: memoryFiles(directory) };
    }
    if (action === "enable" || action === "disable") switched.switch("memory", "auto", action);
    return { items: memoryFiles(directory), autoMemoryEnabled: switched.statusOf("memory", "auto") !== "disable" };
  };

  let reportChecks = 0;
  const insights: Panel = ({ action }) => {
    if (action === "generate") reportChecks = 4;
    if (action === "cancel") reportChecks = 0;
    if (action === "poll") reportChecks -= 1;
    if (reportChecks > 0) return { operationId: "report", running: true };
    return action === "poll" ? { reportHtml } : {};
  };

  const panels: Readonly<Record<string, Panel>> = {
    catalog: () => ({ commands }),
    mcp: (command, directory) => (command.action?.startsWith("login") ? signIn : switchAndList)(command, directory),
    plugin,
    memory,
    insights,
    tasks: (command, directory) =>
      command.action === "output" ? { text: "3.1 m\n3.0 m\n2.8 m" } : switchAndList(command, directory),
    advisor: ({ target }) => ({
      choices: ["opus", "sonnet", "off"].map((value) => ({ value, label: value })),
      text: target,
    }),
    diff: async (_command, directory) => ({ diff: await diffProject(home, directory) }),
    export: () => ({ content: "You: Hello\n\nClaude: This conversation is emulated.\n" }),
    "reload-plugins": () => ({ text: "Plugins reloaded (emulated)" }),
    "reload-skills": () => ({ text: "Skills reloaded (emulated)" }),
  };

  return async (command, directory) => await (ownField(panels, command.name) ?? switchAndList)(command, directory);
};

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
