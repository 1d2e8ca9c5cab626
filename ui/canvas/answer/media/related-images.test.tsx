// @vitest-environment happy-dom
import { cleanup, fireEvent, render, screen, waitFor } from "@testing-library/react";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { setLanguage } from "#engine/language/language-store.ts";
import type { ResponseMediaItem } from "#engine/store/records/response-media.ts";
import { TypesetAnswer } from "../views/typeset-answer.tsx";
import { waitsForTap } from "./media-policy.ts";
import { stripPosition } from "./strip-position.ts";

// The formula library refuses pages without a doctype, and this one cannot be given any.
vi.hoisted(() => Object.defineProperty(document, "compatMode", { value: "CSS1Compat" }));
// The names by which elements are looked up below are the English ones.
beforeEach(() => setLanguage("en"));
afterEach(cleanup);

/**
 * The title holds tags on purpose: a later test expects to read them as plain characters.
 */
const picture = (more: Partial<ResponseMediaItem> = {}): ResponseMediaItem => ({
  kind: "image",
  url: "https://thumb.wikimedia.org/wikipedia/commons/thumb/a/ab/Tide.jpg/1280px-Tide.jpg",
  sourceUrl: "https://commons.wikimedia.org/wiki/File:Tide.jpg",
  title: "<b>Tide</b> · Ann · CC0",
  alt: "Tide",
  ...more,
});

const view = (text: string, media?: readonly ResponseMediaItem[]) => (
  <TypesetAnswer text={text} media={media} growing={false} cardPreview={false} />
);

/**
 * Holds a formula and CRLF line ends because placementOffset counts in the text as written,
 * whereas blocks are counted in what the parser gets, which may have another length.
 */
const before = "The sea \\(h\\) rises and falls.\r\n\r\n- twice\r\n- a day\r\n";
const behind = "\r\nThe moon pulls.\r\n\r\nSo does the sun.";
/**
 * 200 paragraphs of 34 characters make 6,800, far more than the 800 that a piece is usually tried
 * with, so the place in the middle is reached only after several steps.
 */
const long = "Another paragraph about the sea.\n\n".repeat(200);

// A block stands above the pictures if it starts before their place. The first place is inside the
// last word of the list, which stays whole above them. The second is exactly where the last
// paragraph starts, so that one comes below. The third is 17 characters past the long beginning,
// just behind "The moon pulls." and its blank line.
test.each([
  ["in a list", before + behind, before.length - 4, "twice"],
  ["between paragraphs", before + behind, (before + behind).indexOf("So does"), "The moon pulls."],
  ["far down", `${long}The moon pulls.\n\n${long}`, long.length + 17, "The moon pulls."],
  ["at the very beginning", "The moon pulls.", 0, undefined],
])("pictures whose place is %s stand behind the block that holds it", async (_, text, placementOffset, above) => {
  render(view(text, [picture({ placementOffset })]));
  const images = await screen.findByRole("region", { name: "Related images" });
  const block = images.previousElementSibling;
  if (above === undefined) expect(block).toBeNull();
  else expect(block?.textContent).toContain(above);
});

test("pictures that come later leave the blocks around them as they are", async () => {
  const { container, rerender } = render(view(before + behind));
  // A text may be read over several tasks.
  const blocksOnce = async (count: number): Promise<readonly Element[]> => {
    const blocks = () => [...container.querySelectorAll(".markdown-run > *")];
    await waitFor(() => expect(blocks()).toHaveLength(count));
    return blocks();
  };
  // A paragraph, the list and two more paragraphs. These elements are kept to be found again by
  // identity: one that was mounted anew would give -1 in the comparison below.
  const blocks = await blocksOnce(4);
  rerender(view(before + behind, [picture({ placementOffset: before.length })]));
  const [first, second, images, ...rest] = await blocksOnce(5);
  // The very same elements: a selection in them would be lost otherwise.
  expect([first, second, ...rest].map((block) => block && blocks.indexOf(block))).toEqual([0, 1, 2, 3]);
  // Tags that can be read in textContent were not taken for markup.
  expect(images?.textContent).toContain("<b>Tide</b> · Ann · CC0");
});

test("a GIF is loaded after a tap, and leads to its page when it cannot be", async () => {
  render(
    view("The moon pulls.", [picture({ kind: "gif", url: "https://upload.wikimedia.org/wikipedia/commons/a.gif" })]),
  );
  const placeholder = await screen.findByRole("button", { name: "Tap to load and play GIF" });
  // No img element may exist before the tap, since its mere presence could start the download.
  expect(screen.queryByRole("img")).toBeNull();
  fireEvent.click(placeholder);
  // The failure is set off by hand, so the test does not depend on the network.
  fireEvent.error(screen.getByRole("img", { name: "Tide" }));
  const link = screen.getByRole("link", { name: "Image failed to load; open source" });
  expect([link.getAttribute("href"), link.getAttribute("rel")]).toEqual([picture().sourceUrl, "noopener noreferrer"]);
});

test("a picture waits where data is saved, and where motion is unwanted if its kind may move", () => {
  // Capital letters and a query: the ending is looked for in the path alone, whatever its case.
  const png = picture({ url: "https://a.example/b.PNG?x" });
  // Gives the answers for the JPEG and the PNG, in this order, with everything off that the policy
  // does not name.
  const waiting = (policy: object) =>
    [picture(), png].map((item) => waitsForTap(item, { saveData: false, reducedMotion: false, ...policy }));
  expect([waiting({}), waiting({ saveData: true }), waiting({ reducedMotion: true })]).toEqual([
    [false, false],
    [true, true],
    [false, true],
  ]);
});

test.each([
  [0, 302, [false, false, false]],
  [0, 303, [true, false, true]],
  [3, 400, [true, true, true]],
  [99, 400, [true, true, false]],
  [-30, 400, [true, false, true]],
])("scrolled by %i in %i px, a strip of 300 px tells whether there is more", (scrollLeft, scrollWidth, expected) => {
  // The expected values stand in the order in which stripPosition writes its properties:
  // overflows, before, behind. With 302 px the range is 2, which still counts as rounding; with
  // 303 it is 3. At 99 of 100 px nothing more is behind, and a negative offset counts as the
  // beginning.
  expect(Object.values(stripPosition({ scrollLeft, scrollWidth, clientWidth: 300 }))).toEqual(expected);
});
