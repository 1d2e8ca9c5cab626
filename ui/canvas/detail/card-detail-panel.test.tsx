// @vitest-environment happy-dom
import { cleanup, fireEvent, render, screen } from "@testing-library/react";
import { afterEach, expect, test, vi } from "vitest";
import { setLanguage } from "#engine/language/language-store.ts";
import { claudeCodeProviderId } from "#engine/shared/identifiers.ts";
import { toNodeView } from "#engine/store/records/record-views.ts";
import { sampleNode } from "#engine/store/testing/sample-records.ts";
import { type Card, initialAppState } from "#ui/store/app-state.ts";
import { appStore } from "#ui/store/app-store.ts";
import { CardDetailPanel } from "./card-detail-panel.tsx";
import { CardDetailErrorBoundary } from "./detail-error-boundary.tsx";

setLanguage("en");
afterEach(cleanup);

const cardOf = (id: string, fields: Partial<Card> = {}): Card => ({
  ...toNodeView(sampleNode({ id, userMessage: id })),
  ...fields,
});

/** The panel on the last of the cards. */
const show = (...cards: readonly Card[]) => {
  const nodes = new Map(cards.map((card) => [card.id, card]));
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

test("cards that name each other as parents are shown once each", () => {
  show(cardOf("egg", { parentId: "hen" }), cardOf("hen", { parentId: "egg" }));
  expect(textsOf(".detail-question")).toEqual(["egg", "hen"]);
});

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

test("reasoning that the reader has folded stays folded when its turn comes back", () => {
  const thinking = cardOf("root", { status: "streaming", assistantMessage: "", reasoningMessage: "Hm" });
  show(thinking, cardOf("leaf", { parentId: "root" }));
  const fold = () => screen.getByRole("button", { name: "Model thinking…" });
  fireEvent.click(fold());
  for (const _ of ["collapse", "expand"]) fireEvent.click(screen.getByRole("button", { name: /Context path/ }));
  expect(fold().getAttribute("aria-expanded")).toBe("false");
});

test("an agent's card from another device is readable", () => {
  show(cardOf("a", { providerId: claudeCodeProviderId, reasoningMessage: "[start]\n[end]", status: "cancelled" }));
  expect(textsOf(".detail-meta > span")).toEqual(["Claude Code", expect.any(String), "Cancelled"]);
  expect(textsOf(".reasoning > div")).toEqual(["The model did not return visible reasoning."]);
});

test("a card that cannot be drawn leaves a way back and a way out", () => {
  const logged = vi.spyOn(console, "error").mockImplementation(() => {});
  const { onClose } = show(cardOf("a", { attachments: null as never }));
  expect(logged.mock.calls.map(([line]) => line)).toContain("Conversation detail rendering failed");
  fireEvent.click(screen.getByRole("button", { name: "Close details" }));
  expect(onClose).toHaveBeenCalledOnce();
  appStore.setState({ nodes: new Map([["a", cardOf("a")]]) });
  fireEvent.click(screen.getByRole("button", { name: "Retry" }));
  expect(textsOf(".detail-question")).toEqual(["a"]);
  logged.mockRestore();
});
