// @vitest-environment happy-dom
import { act, cleanup, fireEvent, screen } from "@testing-library/react";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { setLanguage } from "#engine/language/language-store.ts";
import type { ClaudeBrowseRequest } from "#engine/remote/commands/claude-commands.ts";
import type { ReviewTarget } from "#engine/remote/commands/envelope.ts";
import { holdAnswers } from "../testing/hold-answers.ts";
import { renderDialog } from "../testing/render-dialog.tsx";
import { useClaudeInfoPanel } from "./claude-info-panel.tsx";
import { useReviewDialog } from "./review-dialog.tsx";
import { useStatusDialog } from "./status-dialog.tsx";

// The tests find buttons, fields and messages by their English wording, so the language is set
// anew before each one.
beforeEach(() => setLanguage("en"));
afterEach(cleanup);

/**
 * Throws unless exactly one button has this name, so each use also asserts that the button is
 * there.
 */
const button = (name: string) => screen.getByRole<HTMLButtonElement>("button", { name });
const press = (name: string): void => void fireEvent.click(button(name));
const type = (label: string, value: string): void =>
  void fireEvent.change(screen.getByLabelText(label), { target: { value } });

/**
 * Opens the dialog at once over requests that stay unanswered until a test answers or refuses
 * them. Outcomes are listed in the order in which the openings settle, not in the order in which
 * they were made.
 */
const openReview = (typed?: string) => {
  const codex = holdAnswers<ReviewTarget>();
  const { dialog, ...composer } = renderDialog((card) => useReviewDialog(card, codex.ask));
  const outcomes: unknown[] = [];
  const open = (words?: string): void =>
    act(
      () =>
        void dialog()
          .open(words)
          .then((outcome) => outcomes.push(outcome)),
    );
  open(typed);
  // The async act lets waiting promise callbacks run first. It hands back the same array that they
  // push to, so outcomes that arrive meanwhile are included.
  return { ...composer, ...codex, open, outcomes: () => act(async () => outcomes) };
};

const choose = (option: string): void => {
  fireEvent.click(screen.getByRole("combobox"));
  fireEvent.click(screen.getByRole("option", { name: option }));
};

// Each row holds a name, the steps that fill in the dialog and the request they must lead to. The
// first row does nothing, which pins uncommitted changes as the choice when no words were typed.
test.each<[string, () => void, ReviewTarget]>([
  ["what is not committed", () => undefined, { type: "uncommittedChanges" }],
  [
    "a commit, whose title may be left out",
    () => {
      choose("Specific commit");
      // The spaces around the hash must be gone from the request, and a title of one space counts
      // as none.
      type("Review argument", " 9f3c2ab ");
      type("Title (optional)", " ");
    },
    { type: "commit", sha: "9f3c2ab" },
  ],
  [
    "a branch",
    () => {
      choose("Custom instructions");
      type("Review argument", "Look at the retries");
      // Words typed for one kind of review must not pass for a branch name: after the switch the
      // button stays disabled until a branch is typed.
      choose("Compare with branch");
      expect(button("Start review").disabled).toBe(true);
      type("Review argument", "main");
    },
    { type: "baseBranch", baseBranch: "main" },
  ],
])("a review of %s", async (_, fill, target) => {
  const review = openReview();
  fill();
  press("Start review");
  // The request goes out within the click, before there is an answer. Only the answer closes the
  // dialog and settles the opening.
  expect(review.requests).toEqual([target]);
  await review.answer(undefined);
  expect([await review.outcomes(), screen.queryByRole("dialog")]).toEqual([[undefined], null]);
});

test("a review that cannot start stays open with the user's words, and one that is left was not started", async () => {
  const review = openReview("Look at the retries");
  press("Start review");
  await review.refuse("Codex is busy");
  expect(screen.getByRole("alert").textContent).toBe("Codex is busy");
  // A second opening while the dialog is open yields false at once and leaves the first one's
  // words alone, as the next request shows.
  review.open("Something else");
  expect(await review.outcomes()).toEqual([false]);
  press("Start review");
  expect(review.requests.at(-1)).toEqual({ type: "custom", instructions: "Look at the retries" });
  // Changing the card closes the dialog and settles the first opening with false, which therefore
  // comes second in the list.
  review.chooseCard("another");
  expect([await review.outcomes(), screen.queryByRole("dialog")]).toEqual([[false, false], null]);
});

test("of two reports the one asked for last is shown, and none is an error", async () => {
  const computer = holdAnswers<Pick<ClaudeBrowseRequest, "kind" | "all">>();
  const { dialog } = renderDialog((card) => useClaudeInfoPanel(card, computer.ask));
  // Wrong arguments throw from open itself and ask nothing, so the count of requests further down
  // is three and not five.
  expect(() => dialog().open("context", "verbose")).toThrow("Usage: /context [all]");
  expect(() => dialog().open("usage", "all")).toThrow("/usage does not accept arguments here");
  act(() => dialog().open("context", " all "));
  await computer.answer({ context: "Everything" });
  // Refresh repeats the request with the same choice of details. Its blank answer must then appear
  // as an error.
  press("Refresh");
  await computer.answer({ context: " \n" });
  expect(screen.getByRole("alert").textContent).toMatch(/^The execution computer returned no information/);
  fireEvent.click(screen.getByLabelText("All details"));
  // The values come from the opening with " all ", from Refresh and from the click that clears
  // "All details", which asks again by itself.
  expect(computer.requests.map(({ all }) => all)).toEqual([true, true, false]);
  await computer.answer({ context: "In short" });
  screen.getByText("In short");
});

test("the status is that of this moment", () => {
  // Called on each render, so a changed return value shows whether the open panel follows the
  // current rows or keeps those from its opening.
  const model = vi.fn(() => "Opus");
  const { dialog, chooseCard } = renderDialog(() =>
    useStatusDialog("Claude Code", "", [
      { label: "Model", value: model() },
      { label: "Input tokens", value: 0 },
      { label: "Output tokens", value: null },
    ]),
  );
  expect(() => dialog().open("now")).toThrow("/status does not accept arguments.");
  act(() => dialog().open(" "));
  model.mockReturnValue("Sonnet");
  chooseCard("the same");
  // Zero is a value and appears as "0"; only null becomes "Not available".
  expect(screen.getAllByRole("definition").map(({ textContent }) => textContent)).toEqual([
    "Sonnet",
    "0",
    "Not available",
  ]);
});
