import { createRoot } from "react-dom/client";
import { setLanguage } from "#engine/language/language-store.ts";
import { claudePanelCommands } from "#engine/remote/commands/claude-command-kinds.ts";
import { codexPanelCommands } from "#engine/remote/commands/codex-panels.ts";
import { wait } from "#engine/shared/async.ts";
import { useClaudeCommandPanel } from "#ui/agent/claude-panel/use-claude-command-panel.tsx";
import { useCodexCommandPanel } from "#ui/agent/codex-panel/use-codex-command-panel.tsx";
import { useClaudeInfoPanel } from "#ui/agent/dialogs/claude-info-panel.tsx";
import { useReviewDialog } from "#ui/agent/dialogs/review-dialog.tsx";
import { useStatusDialog } from "#ui/agent/dialogs/status-dialog.tsx";
import "../../page/styles/page.css";

declare global {
  /** From a computer's answer with so many changed lines to the frame that shows them, in milliseconds. */
  var timeDiff: (lines: number) => Promise<number>;
  /** From each key in the search over so many plugins to the frame that shows what was found. */
  var timeKeys: (plugins: number) => Promise<readonly number[]>;
  /** Opens and closes every dialog so many times. */
  var openAndCloseAll: (times: number) => Promise<void>;
}

const typed = ["1", "19", "1", ""];

let answer: object;
let answeredAt = 0;
const ask = async (): Promise<unknown> => {
  await wait(50);
  answeredAt = performance.now();
  return { command: answer, context: "All is well", ...answer };
};

const useDialogs = () => ({
  claude: useClaudeCommandPanel("card", ask),
  codex: useCodexCommandPanel("card", ask),
  info: useClaudeInfoPanel("card", ask),
  status: useStatusDialog("Codex", "card", [{ label: "Model", value: "gpt-5.5-codex" }]),
  review: useReviewDialog("card", ask),
});

let dialogs: ReturnType<typeof useDialogs>;
const Panels = () => {
  dialogs = useDialogs();
  const { claude, codex, info, status, review } = dialogs;
  return (
    <>
      {claude.panel}
      {codex.panel}
      {info.panel}
      {status.panel}
      {review.panel}
    </>
  );
};

/** Until a frame after the first change below the element, if there is one already that matches. */
const nextChange = (selector: string): Promise<number> =>
  new Promise((resolve) => {
    const observer = new MutationObserver(() => {
      if (!document.querySelector(selector)) return;
      observer.disconnect();
      requestAnimationFrame(() => setTimeout(() => resolve(performance.now())));
    });
    observer.observe(document.body, { subtree: true, childList: true });
  });

const close = async (): Promise<void> => {
  document.querySelector<HTMLElement>(".panel-head > .icon-button")?.click();
  await wait(50);
};

globalThis.timeDiff = async (lines) => {
  const numbers = Array.from({ length: lines }, (_, index) => index + 1);
  const hunk = {
    oldStart: 1,
    newStart: 1,
    lines: numbers.map((newLine) => ({
      kind: "add",
      newLine,
      text: `The tide of hour ${newLine} ${"~".repeat(newLine % 80)}`,
    })),
  };
  const file = { path: "tides.txt", status: "?", additions: lines, deletions: 0, hunks: [hunk] };
  answer = { diff: { totalFiles: 1, files: [file] } };
  const shown = nextChange(".diff-line");
  dialogs.claude.open("diff", "");
  const ms = (await shown) - answeredAt;
  await close();
  return ms;
};

globalThis.timeKeys = async (plugins) => {
  answer = {
    items: Array.from({ length: plugins }, (_, index) => ({
      id: `plugin-${index}@harbour`,
      title: `Plugin ${index}`,
      status: "available",
      detail: "Reads the tide gauge and writes down what it says. ".repeat(12),
    })),
  };
  const listed = nextChange(".entry");
  dialogs.claude.open("plugin", "");
  await listed;
  const field = document.querySelector<HTMLInputElement>(".search-field > input");
  const setValue = Object.getOwnPropertyDescriptor(HTMLInputElement.prototype, "value")?.set;
  const times: number[] = [];
  for (const text of typed) {
    await wait(100);
    const shown = nextChange(".entry");
    const started = performance.now();
    setValue?.call(field, text);
    field?.dispatchEvent(new Event("input", { bubbles: true }));
    times.push((await shown) - started);
  }
  await close();
  return times;
};

globalThis.openAndCloseAll = async (times) => {
  answer = { items: [{ id: "1", title: "Gauge" }] };
  const openers = [
    ...codexPanelCommands.map((command) => () => dialogs.codex.open(command)),
    ...claudePanelCommands.map((command) => () => dialogs.claude.open(command, "")),
    () => dialogs.info.open("context", "all"),
    () => dialogs.status.open(),
    () => dialogs.review.open(),
  ];
  for (let time = 0; time < times; time += 1) {
    for (const open of openers) {
      const opened = nextChange(".panel");
      void open();
      await opened;
      while (document.querySelector(".panel")) await close();
    }
  }
};

setLanguage("en");
createRoot(document.body.appendChild(document.createElement("div"))).render(<Panels />);
