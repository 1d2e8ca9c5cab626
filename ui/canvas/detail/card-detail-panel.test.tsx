// @vitest-environment happy-dom
import { act, cleanup, fireEvent, render, screen } from "@testing-library/react";
import { afterEach, expect, test, vi } from "vitest";
import { setLanguage } from "#engine/language/language-store.ts";
import { claudeCodeProviderId, codexAgentProviderId } from "#engine/shared/identifiers.ts";
import { toNodeView } from "#engine/store/records/record-views.ts";
import { sampleNode } from "#engine/store/testing/sample-records.ts";
import { activityInboxStore } from "#ui/store/activity/activity-inbox-store.ts";
import { type Card, initialAppState } from "#ui/store/app-state.ts";
import { appStore, growCard } from "#ui/store/app-store.ts";
import { CardDetailPanel } from "./card-detail-panel.tsx";
import { CardDetailErrorBoundary } from "./detail-error-boundary.tsx";

// The tests look for English labels, so the language is fixed for all of them.
setLanguage("en");
// The panel is unmounted before the store is reset, so it does not react to the reset.
afterEach(() => {
  cleanup();
  activityInboxStore.reset();
});

/**
 * The id doubles as the user's message, which lets a test read the shown cards from their
 * questions.
 */
const cardOf = (id: string, fields: Partial<Card> = {}): Card => ({
  ...toNodeView(sampleNode({ id, userMessage: id })),
  ...fields,
});

/** The panel on the last of the cards. */
const show = (...cards: readonly Card[]) => {
  const nodes = new Map(cards.map((card) => [card.id, card]));
  // The initial state is laid over the store first, so what an earlier test set there does not
  // carry over. The last card is the selected one.
  appStore.setState({ ...initialAppState, currentCanvasId: "canvas", nodes, selectedNodeId: cards.at(-1)?.id ?? null });
  const onClose = vi.fn();
  render(
    <CardDetailErrorBoundary canvasId="canvas" onClose={onClose}>
      <CardDetailPanel onClose={onClose} composerHostRef={null} />
    </CardDetailErrorBoundary>,
  );
  return { onClose };
};

const textsOf = (selector: string) => [...document.querySelectorAll(selector)].map(({ textContent }) => textContent);

// "hen" is selected and "egg" stands above it. The parent of "egg" is "hen" again, and there the
// path has to end.
test("cards that name each other as parents are shown once each", () => {
  show(cardOf("egg", { parentId: "hen" }), cardOf("hen", { parentId: "egg" }));
  expect(textsOf(".detail-question")).toEqual(["egg", "hen"]);
});

// Four sources leave two links. The second has no web address and the third repeats the first,
// whose title "Tides" is kept. The last has no title and shows its address, numbered 2 because
// numbers are given after the filtering.
test("sources are numbered without repeats, and only web pages are linked", () => {
  const sources = [
    { url: "https://tides.example/a", title: "Tides" },
    { url: "javascript:alert(1)", title: "Prize" },
    { url: "https://tides.example/a", title: "Again" },
    { url: "http://wind.example/" },
  ];
  show(cardOf("a", { sources }));
  expect(textsOf(".sources a")).toEqual(["1. Tides", "2. http://wind.example/"]);
});

// The card is streaming, so a block built without memory would start open. Collapsing and
// expanding the path builds it anew, and only the memory knows of the click.
test("reasoning that the reader has folded stays folded when its turn comes back", () => {
  const thinking = cardOf("root", { status: "streaming", assistantMessage: "", reasoningMessage: "Hm" });
  show(thinking, cardOf("leaf", { parentId: "root" }));
  // A function, because the button is a new element once the path has come back.
  const fold = () => screen.getByRole("button", { name: "Model thinking…" });
  fireEvent.click(fold());
  for (const _ of ["collapse", "expand"]) fireEvent.click(screen.getByRole("button", { name: /Context path/ }));
  expect(fold().getAttribute("aria-expanded")).toBe("false");
});

// Both runs use the same panel, so the mouse starts from the 16px that the two taps left. Its
// double click ends at 14px, although its two single clicks come first.
test("a double click resets the size of the text, and two quick taps do not", () => {
  show(cardOf("a"));
  const larger = screen.getByRole("button", { name: /Increase font size/ });
  const pressTwice = (pointerType: string): string => {
    fireEvent.pointerDown(larger, { pointerType });
    // A browser too sends two clicks before the double click.
    for (const press of [fireEvent.click, fireEvent.click, fireEvent.doubleClick]) press(larger);
    return larger.title;
  };
  expect([pressTwice("touch"), pressTwice("mouse")].map((title) => /\d+px/.exec(title)?.[0])).toEqual(["16px", "14px"]);
});

// The reasoning holds nothing but marker lines. A Claude Code fold without text starts open, so
// the sentence is there without a click.
test("an agent's card from another device is readable", () => {
  show(cardOf("a", { providerId: claudeCodeProviderId, reasoningMessage: "[start]\n[end]", status: "cancelled" }));
  expect(textsOf(".detail-meta > span")).toEqual(["Claude Code", expect.any(String), "Cancelled"]);
  expect(textsOf(".reasoning > div")).toEqual(["The model did not return visible reasoning."]);
});

// The rows follow the order of the cases: no agent record, still streaming, not yet sent, and a
// record without steps.
test.each<[string, Partial<Card>, string]>([
  ["from another device", { status: "done" }, "This response came from Codex Agent on another device"],
  ["that begins", { status: "streaming" }, "Waiting for activity from Codex Agent…"],
  ["still to be delivered", { status: "streaming", delivery: { state: "sending", startedAt: 1 } }, ""],
  ["that fails", { status: "error", agent: { type: "codex", activities: [] } }, "No execution activity is available"],
])("the activities of a turn %s", (_, fields, text) => {
  show(cardOf("a", { providerId: codexAgentProviderId, reasoningMessage: "Hm", ...fields }));
  expect(textsOf(".agent-activity > p").join()).toContain(text);
  // In the undelivered row the expected text is empty, which any content satisfies, so this count
  // is what decides there. The reasoning "Hm" is present, yet its block must stay away until
  // delivery.
  expect(textsOf(".reasoning")).toHaveLength(text ? 1 : 0);
});

// The same step is given twice, with one id, and must be listed twice. Its title contains markup
// that has to appear as plain text.
test("what an agent does is listed, and what it asked stands with the question", () => {
  // This id is the one whose titles are translated, but the title is not in that table and so
  // stays as it is.
  const step = { id: "codex:connection", kind: "tool", title: "<b>Connection</b>", status: "running" } as const;
  const agent = { type: "codex", permissionMode: "read-only", activities: [step, step] } as const;
  const questionActivity = {
    status: "answered",
    updatedAt: 1,
    questions: [{ question: "Where?", answer: "Here" }],
  } as const;
  const notice = { id: "1", nodeId: "a", canvasId: "canvas", kind: "input", questionActivity } as const;
  activityInboxStore.receive(notice);
  // The second notice was answered on card "b", so only the first one's question may appear on
  // "a".
  activityInboxStore.receive({ ...notice, id: "2", questionActivity: { ...questionActivity, answerNodeId: "b" } });
  show(cardOf("a", { providerId: codexAgentProviderId, status: "streaming", agent }));
  expect(textsOf(".agent-activity header > span")).toEqual(["Read-only", "2", "2 running"]);
  expect(textsOf(".agent-activity li .one-line")).toEqual([step.title, step.title]);
  expect(textsOf(".clarifications > div")).toEqual(["Question: Where?Answer: Here"]);
});

// A marker line alone counts as no reasoning, so the block first shows that it waits.
test("the first thought behind an agent's marker lines is shown at once", () => {
  const card = cardOf("a", { providerId: claudeCodeProviderId, status: "streaming", reasoningMessage: "[start]\n" });
  show(card);
  expect(textsOf(".reasoning > div")).toEqual(["Waiting for visible reasoning from the model…"]);
  // act lets React finish the render that the store's change sets off before the text is read.
  act(() => growCard({ ...card, reasoningMessage: "[start]\nThe tide turns." }));
  expect(textsOf(".reasoning .markdown-body")).toEqual([expect.stringContaining("The tide turns.")]);
});

test("the card's age goes on while it is read", () => {
  // The clock is replaced before the panel is drawn, so that the card's creation time and the
  // panel's timers share it.
  vi.useFakeTimers();
  show(cardOf("a", { createdAt: Date.now() }));
  expect(textsOf(".detail-meta")).toEqual([expect.stringContaining("just now")]);
  // Three times 3,600,000 ms are three hours. The void keeps the callback from returning anything
  // to act.
  act(() => void vi.advanceTimersByTime(3 * 3_600_000));
  expect(textsOf(".detail-meta")).toEqual([expect.stringContaining("3 hours ago")]);
  vi.useRealTimers();
});

// 3,725,000 ms are 3,725 s: 3,600 for the hour, 120 for two minutes and 5 left over. Parts that
// are zero are dropped, so a full hour reads "1h".
test.each([
  [0, "Worked for <1s"],
  [3_725_000, "Worked for 1h 2m 5s"],
  [3_600_000, "Worked for 1h"],
])("a turn of %i ms", (codexDurationMs, text) => {
  show(cardOf("a", { providerId: codexAgentProviderId, status: "done", codexDurationMs, assistantMessage: "" }));
  expect(textsOf(".agent-footer")).toEqual([text]);
});

// Null attachments make the question block throw as soon as it reads their length, and the
// boundary takes over.
test("a card that cannot be drawn leaves a way back and a way out", () => {
  // React may log errors of its own here, so the test looks for its line among all of them.
  const logged = vi.spyOn(console, "error").mockImplementation(() => {});
  const { onClose } = show(cardOf("a", { attachments: null as never }));
  expect(logged.mock.calls.map(([line]) => line)).toContain("Conversation detail rendering failed");
  fireEvent.click(screen.getByRole("button", { name: "Close details" }));
  expect(onClose).toHaveBeenCalledOnce();
  // The card is mended before the retry, which would otherwise fail again. The mocked onClose has
  // closed nothing, so the boundary is still there.
  appStore.setState({ nodes: new Map([["a", cardOf("a")]]) });
  fireEvent.click(screen.getByRole("button", { name: "Retry" }));
  expect(textsOf(".detail-question")).toEqual(["a"]);
  logged.mockRestore();
});

test("whoever closes the panel by keys goes on at its card on the canvas", () => {
  show(cardOf("a"));
  // This element takes the place of the card on the canvas. Without a tabIndex a div could not
  // receive the focus.
  const card = document.createElement("div");
  card.className = "react-flow__node";
  card.dataset.id = "a";
  card.tabIndex = 0;
  document.body.append(card);
  // The focus has to be inside the panel when it goes, and cleanup is what removes the panel here.
  screen.getByRole("button", { name: "Close" }).focus();
  cleanup();
  expect(document.activeElement).toBe(card);
  // cleanup removes only what render has mounted, so this element is taken away by hand.
  card.remove();
});
