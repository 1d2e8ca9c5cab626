/*
 * Checks the rules that decide what a notice says and whether the user is told at all. Bodies are
 * first cut to a one-line preview, then the best one is picked; other tests cover which cards
 * count as imported history, which setting governs a notice, and when a toast is held back. Each
 * case passes its own values straight to the function, so no test depends on another.
 */
import { describe, expect, test } from "vitest";
import { codexAgentProviderId } from "#engine/shared/identifiers.ts";
import { isHistoryImport, pickNoticeBody } from "./conversation-notice.ts";
import { noticePreview } from "./notice-preview.ts";
import { noticeAllowed, shouldToastNotice } from "./notice-rules.ts";

test("a preview is one line of at most 180 whole characters", () => {
  expect(noticePreview("  First\n\n\tsecond line ")).toBe("First second line");
  // Each emoji takes two UTF-16 units, so a cut by units would keep only 90 of them.
  expect(noticePreview("🙂".repeat(200))).toBe("🙂".repeat(180));
  // The blank is the 180th character, so the cut falls right on it. A second pass must change
  // nothing, because pickNoticeBody previews whatever it is given, even a finished preview.
  const cutAtBlank = noticePreview(`${"x".repeat(179)} more`);
  expect(noticePreview(cutAtBlank)).toBe(cutAtBlank);
});

// When all usable bodies are generic, as in the third row, the last one wins; blanks and
// non-strings drop out first.
test.each([
  { bodies: ["Paris.", "New reply"], kept: "Paris." },
  { bodies: ["Paris.", "Paris, in France."], kept: "Paris, in France." },
  { bodies: ["回答已完成", " ", undefined, "Reply completed"], kept: "Reply completed" },
  { bodies: [null, ""], kept: undefined },
])("of $bodies the notice shows $kept", ({ bodies, kept }) => {
  expect(pickNoticeBody(...bodies)).toBe(kept);
});

// A token count of 0 still proves a real turn, since the key's presence counts and not its value.
// A "desktop" origin alone proves nothing, while "mobile" does.
describe("a card counts as imported history", () => {
  test.each([
    { usage: { _mos_history_import: true }, provider: "any", imported: true },
    { usage: null, provider: codexAgentProviderId, imported: true },
    { usage: "not JSON", provider: codexAgentProviderId, imported: true },
    { usage: '{"_mos_origin_platform":"desktop"}', provider: codexAgentProviderId, imported: true },
    { usage: { _mos_origin_platform: "desktop", inputTokens: 0 }, provider: codexAgentProviderId, imported: false },
    { usage: { _mos_origin_platform: "mobile" }, provider: codexAgentProviderId, imported: false },
    { usage: { _mos_live_turn: true }, provider: codexAgentProviderId, imported: false },
    { usage: null, provider: "any", imported: false },
  ])("$usage of $provider: $imported", ({ usage, provider, imported }) => {
    expect(isHistoryImport(usage, provider, false)).toBe(imported);
  });

  test("unless it runs here and carries no mark", () => {
    // Running here only outweighs the guess from missing marks; the explicit mark is tested before
    // it.
    expect(isHistoryImport(null, codexAgentProviderId, true)).toBe(false);
    expect(isHistoryImport({ _mos_history_import: true }, codexAgentProviderId, true)).toBe(true);
  });
});

test("the older common setting governs desktop notices until each kind has its own", () => {
  const settings = { desktopConversationNotificationsEnabled: false, desktopCodexNotificationsEnabled: true };
  expect(noticeAllowed(settings, "desktop")).toBe(false);
  expect(noticeAllowed(settings, undefined, "codex")).toBe(true);
  expect(noticeAllowed(settings, "mobile")).toBe(true);
  expect(noticeAllowed({}, "desktop", "codex")).toBe(true);
});

test.each([
  { kind: "done", detail: true, page: true, toast: false },
  { kind: "done", detail: false, page: true, toast: true },
  { kind: "done", detail: true, page: false, toast: true },
  { kind: "input", detail: false, page: false, toast: false },
] as const)(
  "$kind of the selected card, detail open: $detail, page visible: $page",
  ({ kind, detail, page, toast }) => {
    const notice = { kind, nodeId: "card", canvasId: "canvas" };
    expect(shouldToastNotice(notice, "canvas", "card", detail, page)).toBe(toast);
    // The open detail only matters on the canvas in view, so the same card on another canvas still
    // toasts.
    expect(shouldToastNotice(notice, "another", "card", detail, page)).toBe(true);
    expect(shouldToastNotice({ ...notice, showToast: false }, "another", null, detail, page)).toBe(false);
  },
);
