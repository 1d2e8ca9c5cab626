// @vitest-environment happy-dom
import { beforeEach, expect, test } from "vitest";
import { focusPanel, leavePanel } from "./move-focus.ts";

const byId = (id: string): HTMLElement => document.getElementById(id) ?? expect.unreachable();

// Neither the main nor the aside starts with a tabindex, so focusPanel must lend one before either
// can take the focus. The data-focus-home mark is what returnFocus looks for when the opener
// cannot take the focus back.
beforeEach(() => {
  document.body.innerHTML = `
    <main id="work" data-focus-home><button id="opener"></button><input id="field"><button id="other"></button></main>
    <aside id="panel"><button id="close"></button></aside>`;
});

test.each<[string, string, () => void, string]>([
  ["at the button that opened it", "opener", () => byId("close").focus(), "opener"],
  ["there also when the button that closed it has gone", "opener", () => byId("close").remove(), "opener"],
  ["at the work when the opener has gone", "opener", () => byId("opener").remove(), "work"],
  ["at the work, and brings up no keyboard", "field", () => byId("close").focus(), "work"],
  ["where the user has gone meanwhile", "opener", () => byId("other").focus(), "other"],
])("who leaves a panel goes on %s", (_, openerId, close, expected) => {
  // Looked up before close() runs: one row removes this button, and leavePanel must still be
  // handed the detached element.
  const opener = byId(openerId);
  opener.focus();
  focusPanel(byId("panel"));
  expect(document.activeElement?.id).toBe("panel");
  close();
  leavePanel(byId("panel"), opener);
  expect(document.activeElement?.id).toBe(expected);
});
