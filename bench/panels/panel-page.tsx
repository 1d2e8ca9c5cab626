import { createRoot } from "react-dom/client";
import { setLanguage } from "#engine/language/language-store.ts";
import { wait } from "#engine/shared/async.ts";
import { useClaudeCommandPanel } from "#ui/agent/claude-panel/use-claude-command-panel.tsx";
import "../../page/styles/page.css";

declare global {
  /** From a computer's answer with so many changed lines to the frame that shows them, in milliseconds. */
  var timeDiff: (lines: number) => Promise<number>;
  /** From each key in the search over so many plugins to the frame that shows what was found. */
  var timeKeys: (plugins: number) => Promise<readonly number[]>;
}

const typed = ["1", "19", "1", ""];

let answer: unknown;
let answeredAt = 0;
const ask = async (): Promise<unknown> => {
  await wait(50);
  answeredAt = performance.now();
  return { command: answer };
};

let openPanel: ReturnType<typeof useClaudeCommandPanel>["open"];
const Panels = () => {
  const { open, panel } = useClaudeCommandPanel("card", ask);
  openPanel = open;
  return panel;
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
    ...{ oldStart: 1, newStart: 1 },
    lines: numbers.map((newLine) => ({
      kind: "add",
      newLine,
      text: `The tide of hour ${newLine} ${"~".repeat(newLine % 80)}`,
    })),
  };
  const file = { path: "tides.txt", status: "?", additions: lines, deletions: 0, hunks: [hunk] };
  answer = { diff: { totalFiles: 1, files: [file] } };
  const shown = nextChange(".diff-line");
  openPanel("diff", "");
  const ms = (await shown) - answeredAt;
  await close();
  return ms;
};

globalThis.timeKeys = async (plugins) => {
  answer = {
    items: Array.from({ length: plugins }, (_, index) => ({
      ...{ id: `plugin-${index}@harbour`, title: `Plugin ${index}`, status: "available" },
      detail: "Reads the tide gauge and writes down what it says. ".repeat(12),
    })),
  };
  const listed = nextChange(".entry");
  openPanel("plugin", "");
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

setLanguage("en");
createRoot(document.body.appendChild(document.createElement("div"))).render(<Panels />);
