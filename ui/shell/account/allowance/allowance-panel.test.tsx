// @vitest-environment happy-dom
import { act, fireEvent, render, screen } from "@testing-library/react";
import { beforeEach, expect, test, vi } from "vitest";
import { NoUsageServiceError, type UsageBudget } from "#engine/backend/access/usage-budget.ts";
import { installScriptedEngine, pass, sampleBudget } from "../testing/scripted-engine.ts";
import { AllowancePanel } from "./allowance-panel.tsx";

/**
 * Installed anew for each test, since the tests change what budget answers.
 */
let engine: ReturnType<typeof installScriptedEngine>;
beforeEach(() => {
  engine = installScriptedEngine();
});

/**
 * Collects the figures and the status lines in document order. The explanatory paragraph of an
 * unlimited account has neither a span nor a role, so it is left out.
 */
const shown = () =>
  [...document.querySelectorAll(".allowance p > span, .allowance p[role]")].map((part) => part.textContent);

// Each row gives changes to the sample budget, the texts expected and the bar's segments. With
// 800,000 used and 300,000 reserved of 1,000,000, the shares are 80% and 30%, but the second is
// cut to the 20% that is left, and the remainder of -100,000 becomes $0.00.
test.each<[Partial<UsageBudget>, readonly string[], readonly string[]]>([
  [{}, ["Used $0.00 / $1.00", "0.0%", "$1.00 available"], ["blue 0%", "0%"]],
  [{ usedMicro: 500 }, ["Used $0.0005 / $1.00", "<0.1%", "$0.9995 available"], ["blue 0.05%", "0%"]],
  [
    { usedMicro: 800_000, reservedMicro: 300_000 },
    ["Used $0.80 / $1.00", "80.0%", "$0.00 available", "$0.30 reserved"],
    ["amber 80%", "20%"],
  ],
  [{ usedMicro: 1_000_000 }, ["Used $1.00 / $1.00", "100.0%", "Allowance exhausted"], ["red 100%", "0%"]],
  [{ usedMicro: 2_500_000 }, ["Used $2.50 / $1.00", "100.0%", "Allowance exhausted"], ["red 100%", "0%"]],
  [{ usedMicro: 2_500_000, unlimited: true }, ["Used $2.50", "Unlimited"], []],
  [{ userId: "lin" }, ["Usage unavailable. Refresh to retry."], []],
])("%j of one dollar", async (budget, texts, bar) => {
  // The row with the userId "lin" does not match the panel's "mei", so its budget counts as a
  // failed read.
  engine.auth.budget.mockResolvedValue({ ...sampleBudget, ...budget });
  render(<AllowancePanel userId="mei" />);
  await pass();
  expect(shown()).toEqual(texts);
  const segments = [...document.querySelectorAll<HTMLElement>("[role=progressbar] i")];
  // The reserved segment has no tone, so trim removes the space before its width.
  expect(segments.map(({ dataset, style }) => `${dataset.tone ?? ""} ${style.width}`.trim())).toEqual(bar);
});

test("it asks once at a time, never while hidden, and at once on coming back", async () => {
  const hidden = vi.spyOn(document, "hidden", "get").mockReturnValue(true);
  render(<AllowancePanel userId="mei" />);
  // Long enough for two ticks of the 30-second timer, both of which must be skipped.
  await pass(60_000);
  expect(engine.auth.budget).not.toHaveBeenCalled();

  // Rejects one call only; the read by timer further down gets the usual answer again.
  engine.auth.budget.mockRejectedValueOnce(new NoUsageServiceError());
  hidden.mockReturnValue(false);
  fireEvent(document, new Event("visibilitychange"));
  // The event before has already begun a read, so this one must not add a second.
  fireEvent.focus(window);
  await pass();
  expect([engine.auth.budget.mock.calls.length, shown()]).toEqual([1, ["Usage service is not available yet."]]);

  await pass(30_000);
  expect(screen.getByRole("progressbar").getAttribute("aria-valuetext")).toBe("Used $0.00 / $1.00");
});

test("whoever refreshes it by keys stays at the button", async () => {
  render(<AllowancePanel userId="mei" />);
  await pass();
  const button = screen.getByRole<HTMLButtonElement>("button", { name: "Refresh allowance" });
  act(() => button.focus());
  fireEvent.click(button);
  // A button that is really disabled could lose the focus, so only aria-disabled may be set while
  // the read runs.
  expect([button.disabled, button.getAttribute("aria-disabled")]).toEqual([false, "true"]);
});
