// @vitest-environment happy-dom
import { cleanup, fireEvent, render, screen } from "@testing-library/react";
import { afterEach, beforeEach, expect, test } from "vitest";
import { setLanguage } from "#engine/language/language-store.ts";
import { type DiffData, readDiff } from "./diff-data.ts";
import { DiffViewer } from "./diff-viewer.tsx";

beforeEach(() => setLanguage("en"));
afterEach(cleanup);

/**
 * Sends raw data through the reader first, so the tests cover reading and drawing together. Data
 * that cannot be read at all is drawn as an empty comparison.
 */
const show = (diff: unknown): void => void render(<DiffViewer diff={readDiff(diff) ?? noDiff} />);
const noDiff: DiffData = { totalFiles: 0, files: [] };

/**
 * Each file counts two additions and one deletion unless `more` overrides them; the sums expected
 * below rest on this.
 */
const file = (path: string, more: object = {}) => ({
  path,
  status: "M",
  additions: 2,
  deletions: 1,
  hunks: [],
  ...more,
});
/**
 * For a renamed file this also holds the old path, joined on without a space.
 */
const shownFile = () => screen.getByRole("heading", { level: 3 }).textContent;

test("files are found by any case, and one that was chosen comes back with them", () => {
  show({
    totalFiles: 120,
    files: [file("src/Tides.py"), file("docs/logo.png", { binary: true }), file("a", { status: "X" })],
  });
  // Each text is the path, the status label and the counts run together. "X" has no label and
  // appears as it is, while a binary file shows "Binary" in place of its counts.
  expect(screen.getAllByRole("listitem").map(({ textContent }) => textContent)).toEqual([
    "src/Tides.pyModified+2 −1",
    "docs/logo.pngModifiedBinary",
    "aX+2 −1",
  ]);
  screen.getByText("Showing the first 3 files.");
  // Three files at two additions each give six; the binary one is counted too, though its row
  // hides the number. With 120 files in total, the remark about partial counts must follow.
  expect(screen.getByText("+6 lines added").parentElement?.textContent).toContain("Counts include loaded content only");

  fireEvent.click(screen.getByText("docs/logo.png"));
  const filter = screen.getByLabelText("Filter files");
  // Hides the chosen file, so the first match takes its place without replacing the choice.
  // Clearing the filter later brings the logo back.
  fireEvent.change(filter, { target: { value: "TIDES" } });
  expect(shownFile()).toBe("src/Tides.py");
  fireEvent.change(filter, { target: { value: "none" } });
  screen.getByText("No matching files");
  fireEvent.change(filter, { target: { value: "" } });
  expect(shownFile()).toBe("docs/logo.png");
});

test("a file shows what there is of it, with its marks and both line numbers", () => {
  // The last entry is no record and must be dropped without losing the four before it.
  const lines = [
    { kind: "context", oldLine: 1, newLine: 1, text: "" },
    { kind: "delete", oldLine: 2, text: "low" },
    { kind: "add", newLine: 2, text: "high" },
    { kind: "note", text: "No newline at end of file" },
    "not a line",
  ];
  const hunks = [{ oldStart: 1, newStart: 1, heading: "def tide():", lines }];
  show({ totalFiles: 1, files: [file("tides.py", { oldPath: "water.py", truncated: true, hunks })] });
  expect(shownFile()).toBe("tides.pyPreviously: water.py");
  screen.getByText("This file is too large for a complete preview.");
  const region = screen.getByRole("region", { name: "Line-by-line changes" });
  // The measuring row repeats the widest text and is left out. In "11  " the two numbers are
  // followed by a space for the mark and one for the empty text.
  expect([...region.querySelectorAll(".diff-line:not(.is-measure)")].map(({ textContent }) => textContent)).toEqual([
    "11  ",
    "2−low",
    "2+high",
    "·No newline at end of file",
  ]);
});

test("without changes it says so, whatever else was sent", () => {
  // Without a total the count reads as zero, and that decides, even though a file was sent.
  show({ files: [file("a")] });
  expect([screen.getByText("No uncommitted changes"), screen.queryByRole("list")]).toEqual([expect.anything(), null]);
});
