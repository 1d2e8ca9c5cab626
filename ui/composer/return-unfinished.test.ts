import { afterEach, expect, test } from "vitest";
import type { AgentExecution } from "#engine/remote/controller/agent-execution.ts";
import { draftKey } from "#ui/store/account/attachment-drafts.ts";
import { appStore } from "#ui/store/app-store.ts";
import { nextMessage } from "./claude/claude-choices.ts";
import { codexStore } from "./codex/codex-store.ts";
import { draftText, setDraftText } from "./draft/drafts.ts";
import { resetComposer } from "./reset-composer.ts";
import { returnOfUnfinished } from "./return-unfinished.ts";

afterEach(resetComposer);

test.each<[string, AgentExecution, { text?: string; goal?: boolean; command?: string }]>([
  ["Tidy up", { type: "codex", goal: { objective: "Tidy up" } }, { goal: true }],
  ["Tidy up", { type: "claude-code", goal: true }, { goal: true }],
  ["/batch Tidy up", { type: "claude-code", goal: false }, { text: "Tidy up", command: "batch" }],
  ["/loop 5m check\nit", { type: "claude-code" }, { text: "5m check\nit", command: "loop" }],
  ["/doctor", { type: "claude-code" }, {}],
])("%j comes back after a start as it was chosen", async (content, execution, expected) => {
  const request = { deliveryId: "delivery:1", canvasId: "sea", parentId: "moon", providerId: "", model: "", content };
  appStore.setState({ currentCanvasId: "sea" });
  returnOfUnfinished({ ...request, thinkingEnabled: true, execution })?.(true);
  const { text = content, goal = false, command = null } = expected;
  expect(draftText(draftKey("sea", "moon"))).toBe(text);
  const isGoal = () => nextMessage().goal || codexStore.getState().toggles.get("sea")?.goal === true;
  await expect.poll(() => [isGoal(), nextMessage().command]).toEqual([goal, command]);
});

test("what was written since is kept with the message, which comes back once it can be read nowhere else", () => {
  const request = { deliveryId: "delivery:1", canvasId: "sea", parentId: "moon", providerId: "", model: "" };
  const execution = { type: "codex" } as const;
  const giveBack = returnOfUnfinished({ ...request, content: "Tidy up", thinkingEnabled: true, execution });
  const home = draftKey("sea", "moon");
  setDraftText(home, "And then rest");
  giveBack?.(false);
  expect(draftText(home)).toBe("And then rest");
  giveBack?.(true);
  giveBack?.(true);
  expect(draftText(home)).toBe("Tidy up\nAnd then rest");
});
