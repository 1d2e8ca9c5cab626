/*
 * Puts one prepared answer on a canvas in the cloud, signs a phone in to it and measures how the
 * page copes with the answer. phoneWith does the preparing and hands back the phone, its page and
 * the ids of the canvas and its card. The tests share a world but each has an account of its own,
 * so none sees another's canvas. Most checks compare sizes in pixels, which depend on the phone's
 * screen, 390 pixels wide unless a test sets it otherwise.
 */
import { afterAll, beforeAll, expect, test } from "vitest";
import { openAiProviderId } from "#engine/models/built-in/provider-table.ts";
import { addCloudCanvas, cloudOf } from "./cloud-canvases.ts";
import { Fingers } from "./fingers.ts";
import { openWorld, type World } from "./whole-app.ts";

let world: World;
beforeAll(async () => {
  world = await openWorld();
});
afterAll(() => world.close());

/** A phone that shows a canvas of one card with this answer. */
const phoneWith = async (answer: string) => {
  // The account and its canvas exist before the phone signs in, so the first load already finds
  // the card.
  const person = await world.backend.auth.accounts.create();
  const canvas = await addCloudCanvas(await cloudOf(world, person), "Tides", [
    { question: "Why?", answer, parent: null },
  ]);
  const phone = await world.openPhone("android", { screen: "phone" });
  await phone.signIn(person.email);
  await phone.page.locator(".turn-question").waitFor();
  return { phone, page: phone.page, ...canvas };
};

/**
 * Blank lines between the parts make each a block of its own. The unclosed formula comes last, so
 * finding its closing words shows that nothing before it stopped the rendering.
 */
const hostileAnswer = [
  "A formula: $x^2$, and one far from its place: $\\kern-900em\\rule{900em}{900em}\\raisebox{900em}{up}$",
  "- [x] A task with a note[^1]\n\n[^1]: The note",
  `${"> - ".repeat(12)}deep`,
  ["Column", "---", "0123456789"].map((cell) => `|${`${cell}|`.repeat(200)}`).join("\n"),
  "a".repeat(100_000),
  `👍${"🏽".repeat(20_000)}`,
  `${">".repeat(5_000)} deeper`,
  "*a [b](".repeat(3_000),
  `${"*".repeat(990)}bold${"*".repeat(990)}`,
  `www.example.com${"?!".repeat(15_000)}x`,
  `\`\`\`\n${"wide ".repeat(200)}\n\`\`\``,
  '<img src="https://example.org/a.png" onerror="document.title = 1"> ![a](https://example.org/b.png)',
  "$$\nnever closed\n\nThe last words",
].join("\n\n");

test("a hostile answer is shown to its end inside the panel, and loads nothing", async () => {
  const { phone, page } = await phoneWith(hostileAnswer);
  // Requests are gathered from here on, so the listener has to be in place before the click that
  // opens the panel.
  const requested: string[] = [];
  page.on("request", (request) => requested.push(request.url()));
  await page.locator(".turn-question").dispatchEvent("click");

  const answer = page.locator(".node-detail .markdown-body");
  await answer.getByText("The last words").waitFor();
  await answer.getByRole("link", { name: "Footnote 1" }).click();
  expect(await page.locator(":focus").textContent()).toContain("The note");
  expect(await answer.locator("th").count()).toBe(200);
  // Both formulas stand in the first part; the "$$" that is never closed must not become a third.
  expect(await answer.locator(".katex").count()).toBe(2);
  // Polled because the browser fetches a font after the text that needs it has been laid out.
  await expect.poll(() => page.evaluate(() => document.fonts.check("italic 1em KaTeX_Math"))).toBe(true);

  // The pixels by which content is wider than its box. The panel must have 0, while the table of
  // 200 columns keeps its surplus to itself and scrolls.
  const overflowOf = (selector: string) =>
    page.locator(selector).evaluate(({ scrollWidth, clientWidth }) => scrollWidth - clientWidth);
  expect(await overflowOf(".node-detail-scroll")).toBe(0);
  expect(await overflowOf(".node-detail .markdown-table")).toBeGreaterThan(5_000);
  // The word sits in twelve quotes and twelve lists, one inside the other, whose indents must
  // still leave it a readable width.
  expect(await answer.getByText("deep", { exact: true }).evaluate(({ clientWidth }) => clientWidth)).toBeGreaterThan(
    150,
  );
  expect(requested.filter((url) => url.includes("example.org"))).toEqual([]);
  expect(phone.printed.filter((line) => line.startsWith("Uncaught"))).toEqual([]);
  expect(await phone.accessibilityFaults()).toEqual([]);
});

test("an endless line of code is copied as it was written", async () => {
  // 2,000 objects of 43 characters or so give a single line of about 86,000. The indents survive
  // as runs of spaces, which copying must not shorten.
  const written = JSON.stringify(Array(2_000).fill({ name: "The tide", of: "潮 汐" }), null, " ").replaceAll("\n", " ");
  const { page } = await phoneWith(`Here:\n\n\`\`\`json\n{}\n${written}\n\`\`\``);
  await page.locator(".turn-question").dispatchEvent("click");
  const code = page.locator(".node-detail .markdown-body code");
  await code.waitFor();
  // Reads the selection, not the element's text, because a selection also shows line breaks that
  // come from the layout.
  const copied = await code.evaluate((element) => {
    getSelection()?.selectAllChildren(element);
    return String(getSelection());
  });
  expect(copied).toBe(`{}\n${written}`);
});

test("on the narrowest phone short columns fit, wide ones scroll, and no button lies over the text", async () => {
  const columns = [
    "| Boat type | Seats and range | Price in euros |",
    "|---|---|---|",
    "| Electric ferry | 12 seats | 180,000 |",
  ];
  // Nine columns with a heading and no rows, too wide for 320 pixels even so.
  const wide = `|${"Column|".repeat(9)}\n|${"---|".repeat(9)}`;
  const { page } = await phoneWith(`${columns.join("\n")}\n\n${wide}\n\n${"The moon pulls the sea. ".repeat(80)}`);
  await page.setViewportSize({ width: 320, height: 568 });
  await page.locator(".turn-question").dispatchEvent("click");
  const tables = page.locator(".node-detail .markdown-table");
  await tables.nth(1).waitFor();
  const overflows = await tables.evaluateAll((all) =>
    all.map(({ scrollWidth, clientWidth }) => scrollWidth > clientWidth),
  );
  expect(overflows).toEqual([false, true]);
  // They have the whole foot of the panel, and the last line ends above it.
  await page.getByRole("button", { name: "Go to bottom" }).click();
  // Both boxes are measured from the top of the screen after the scroll, so the text's bottom, y
  // plus height, can be held against the top of the buttons.
  const [text, buttons] = await Promise.all(
    [".node-detail .markdown-body", ".reading-position"].map((selector) => page.locator(selector).last().boundingBox()),
  );
  expect(buttons).toMatchObject({ x: 0, width: 320 });
  expect((text?.y ?? 0) + (text?.height ?? 0)).toBeLessThanOrEqual(buttons?.y ?? 0);
});

test("a picture on a card opens over the screen, is pinched, and closes without opening the card", async () => {
  const { phone, page, canvasId, cardIds } = await phoneWith("The moon.");
  // A screenshot serves as the picture: it has the proportions of the screen, so fitted into the
  // viewer it is 390 pixels wide.
  const buffer = await page.screenshot();
  const message = { canvasId, parentId: cardIds[0] ?? null, providerId: openAiProviderId, model: "gpt-6-luna" };
  await phone.ask({ ...message, content: "And this?", files: [{ name: "bay.png", mimeType: "image/png", buffer }] });
  await phone.restart();

  const chip = page.locator(".turn-node").getByRole("button", { name: "Open attachment bay.png" });
  const viewer = page.getByRole("dialog", { name: "Image preview" });
  const pictureWidth = async () => (await viewer.locator("img").boundingBox())?.width;
  await chip.locator("img").waitFor();
  await chip.tap();
  await expect.poll(pictureWidth).toBe(390);

  // Kept for the end of the test, where the same style shows that the pinch did not reach the
  // canvas behind the picture.
  const canvasView = await page.locator(".react-flow__viewport").getAttribute("style");
  const fingers = await Fingers.on(page);
  await fingers.down({ x: 195, y: 380 }, { x: 195, y: 460 });
  // The fingers start 80 pixels apart, at 380 and 460, and end 240 apart, at 300 and 540. That is
  // three times the distance, hence three times the width.
  await fingers.moveBy({ x: 0, y: -80 }, { x: 0, y: 80 });
  await fingers.up();
  await expect.poll(pictureWidth).toBeCloseTo(3 * 390);
  await page.touchscreen.tap(195, 422);
  await viewer.waitFor({ state: "detached" });

  // The second round goes by keyboard alone, and closing must give the focus back to the button
  // that opened the picture.
  await chip.press("Enter");
  await viewer.waitFor();
  await page.keyboard.press("Escape");
  await viewer.waitFor({ state: "detached" });
  expect(await page.locator(":focus").getAttribute("aria-label")).toBe("Open attachment bay.png");
  expect(await page.locator(".react-flow__viewport").getAttribute("style")).toBe(canvasView);
  expect(await page.locator(".node-detail").isVisible()).toBe(false);
});
