/*
 * Plays a canvas with fingers, mouse, wheel and keys, and compares where the view stands, what is
 * stored for a card and which cards were opened. openBoard makes a new account and canvas, fixes
 * the first view, signs in and returns helpers that name a card by its index. As the view starts
 * from known numbers, expected places can be worked out by hand: measured from the board's corner,
 * a place is the view's shift plus the canvas place times the zoom. The tests share one world, and
 * the phone opened last is remembered so that afterEach can close it and search its printed lines.
 */
import type { Locator } from "playwright-core";
import { afterAll, afterEach, beforeAll, expect, test } from "vitest";
import { addCloudCanvas, type CloudCard, cloudOf, manyCards } from "./cloud-canvases.ts";
import { Fingers, type Point } from "./fingers.ts";
import { type Device, openWorld, type Phone, type World } from "./whole-app.ts";

let world: World;
let openPhone: Phone | undefined;
beforeAll(async () => {
  world = await openWorld();
});
afterEach(async () => {
  await openPhone?.page.close();
  expect(openPhone?.printed.filter((line) => line.startsWith("Uncaught"))).toEqual([]);
});
afterAll(() => world.close());

/**
 * One card with two branches: parent is the index of an earlier card in the same list.
 */
const fork: readonly CloudCard[] = [null, 0, 0].map((parent, index) => ({
  question: `Question ${index}`,
  answer: "The moon pulls the sea. ".repeat(20),
  parent,
}));

/** "browser" is a phone whose page takes itself for a plain browser, in which nobody could sign in. */
const openBoard = async (kind: "android" | "ios" | "browser", screen: Device["screen"], cards = fork) => {
  const person = await world.backend.auth.accounts.create();
  const { canvasId, cardIds } = await addCloudCanvas(await cloudOf(world, person), "Tides", cards);
  const phone = await world.openPhone(kind === "browser" ? "android" : kind, { screen });
  const { page } = phone;
  openPhone = phone;
  if (kind === "browser")
    await page.evaluate(() => document.documentElement.setAttribute("data-mossferry-platform", "mobile"));
  // Stored before signing in, so the board opens with this view in place of one of its own
  // choosing. The expected numbers in the tests start from x 20, y 100 and zoom 1.
  await page.evaluate(
    (key) => localStorage.setItem(key, '{"x":20,"y":100,"zoom":1}'),
    `mossferry.canvasViewport.${canvasId}`,
  );
  await phone.signIn(person.email);
  await phone.workspace();
  const card = (index: number) => page.locator(`.react-flow__node[data-id="${cardIds[index]}"]`);
  await card(0).waitFor();
  // The array lives on in the page and the handle points to it, so a later read sees cards opened
  // since. A reload ends it, so opened must be asked before a restart.
  const opened = await page.evaluateHandle(() => {
    const ids: string[] = [];
    window.addEventListener("mossferry:canvas-node-opened", (event) => ids.push((event as CustomEvent).detail.nodeId));
    return ids;
  });
  const box = async (index: number) => (await card(index).boundingBox()) ?? expect.unreachable();
  return {
    phone,
    page,
    card,
    box,
    press: (name: string) => page.getByRole("button", { name, exact: true }).click(),
    /** A place on the card's text. */
    spotOn: async (index: number): Promise<Point> => {
      // Rounded to whole pixels, so that sums with finger steps can be compared exactly.
      const { x, y, width, height } = await box(index);
      return { x: Math.round(x + width / 2), y: Math.round(y + height / 2) };
    },
    /** After two frames: a step of a finger is handled in the frame that follows it. */
    view: () =>
      page.locator(".react-flow__viewport").evaluate(async (layer) => {
        await new Promise((done) => requestAnimationFrame(() => requestAnimationFrame(done)));
        // In the matrix of the style, e and f are the shift and a is the scale.
        const { e, f, a } = new DOMMatrix(layer.style.transform);
        return { x: Math.round(e), y: Math.round(f), zoom: Number(a.toFixed(2)) };
      }),
    // A card added after the start is not in cardIds and would show up as -1.
    opened: async () => (await opened.jsonValue()).map((id) => cardIds.indexOf(id)),
    stored: async (index: number) =>
      (await page.evaluate((id) => api.node.tree(id), canvasId)).find(({ id }) => id === cardIds[index]),
  };
};

test.each(["android", "ios"] as const)("on %s one thumb pans, zooms, moves a card and opens it", async (kind) => {
  const { phone, page, card, box, press, spotOn, view, opened, stored } = await openBoard(kind, "phone");
  const fingers = await Fingers.on(page);
  const lifted = page.locator(".mobile-node-dragging");

  // The canvas follows a finger on a card as it does one beside the cards.
  await fingers.slide(await spotOn(0), { x: -40, y: 60 });
  await fingers.up();
  // 20 - 40 and 100 + 60; the slide that follows takes both back.
  expect(await view()).toEqual({ x: -20, y: 160, zoom: 1 });
  await fingers.slide({ x: 200, y: 720 }, { x: 40, y: -60 });
  await fingers.up();
  expect(await view()).toEqual({ x: 20, y: 100, zoom: 1 });

  // One finger on a card, one beside it: what lay between them, (180, 300) of the canvas, stays between them.
  await Promise.all([fingers.down({ x: 200, y: 200 }), fingers.down({ x: 200, y: 600 })]);
  await fingers.moveBy({ x: -50, y: 100 }, { x: -50, y: -100 });
  await fingers.up();
  // The fingers go from 400 to 200 pixels apart, so the zoom is halved. Their middle moves from
  // (200, 400) to (150, 400), and 150 - 180 × 0.5 gives 60, 400 - 300 × 0.5 gives 250.
  expect(await view()).toEqual({ x: 60, y: 250, zoom: 0.5 });
  expect(await page.locator(".canvas-board").getAttribute("data-zoom")).toBe("far");

  // Held, a card comes along, and its line with it.
  await fingers.down(await spotOn(1));
  // A card is lifted only after being held for a while; a finger that moved sooner would pan the
  // canvas.
  await lifted.waitFor();
  await fingers.moveBy({ x: 0, y: 100 });
  await fingers.up();
  // At zoom 0.5 the 100 pixels are 200 on the canvas, from about 282 down to 482. The precision of
  // -1 allows a difference of just under 5.
  await expect.poll(() => stored(1)).toMatchObject({ position: { x: 0, y: expect.closeTo(482, -1) } });
  expect(await page.evaluate(() => window.emulatedPhone.calls("Haptics").length)).toBe(1);
  // The id of a line ends with the id of the card it leads to.
  const line = page.locator(`.react-flow__edge[data-id$="${await card(1).getAttribute("data-id")}"]`);
  const lineEnd = await line.evaluate((element) => element.getBoundingClientRect().bottom);
  expect(lineEnd).toBeCloseTo((await box(1)).y, 0);
  expect(await page.locator("[data-ios-canvas-edges] .react-flow__edge").count()).toBe(kind === "ios" ? 2 : 0);

  // A touch that the system takes away moves nothing; a second finger puts the card down where it is.
  const home = await spotOn(0);
  await fingers.down(home);
  await lifted.waitFor();
  await fingers.moveBy({ x: 30, y: -50 });
  await fingers.cancel();
  await lifted.waitFor({ state: "detached" });
  // The position is still null, as this card has never been put anywhere: the cancelled drag
  // stored nothing.
  expect([await spotOn(0), (await stored(0))?.position]).toEqual([home, null]);
  await fingers.down(home);
  await lifted.waitFor();
  await fingers.moveBy({ x: 30, y: -50 });
  await fingers.down({ x: 300, y: 700 });
  await fingers.up();
  // 30 and -50 pixels count double at zoom 0.5, which gives 60 and -100.
  await expect.poll(() => stored(0)).toMatchObject({ position: { x: 60, y: -100 } });
  await press("Undo canvas action");
  await expect.poll(() => spotOn(0)).toEqual(home);

  expect(await phone.accessibilityFaults()).toEqual([]);
  // None of the slides, pinches and drags so far may pass for a tap. This has to be read before
  // the tap and the restart below.
  expect(await opened()).toEqual([]);
  await fingers.tap(home);
  await page.locator(".node-detail").waitFor();
  expect(await opened()).toEqual([0]);

  await phone.restart();
  // The view set by the pinch comes back, not the one that was stored before signing in.
  await expect.poll(view).toEqual({ x: 60, y: 250, zoom: 0.5 });
});

test("a new branch is in sight when its panel closes, and the arrow leads back to its parent", async () => {
  const { page, card, press, spotOn } = await openBoard("android", "phone");
  const isWhole = async (shown: Locator): Promise<boolean> => {
    const { x, y, width, height } = (await shown.boundingBox()) ?? expect.unreachable();
    return x >= 0 && x + width <= 390 && y >= 0 && y + height <= 844;
  };
  await (await Fingers.on(page)).tap(await spotOn(0));
  await page.getByRole("textbox", { name: "Message" }).fill("And the sun?");
  await press("Send");
  const branch = page.locator(".react-flow__node", { hasText: "And the sun?" });
  // Being in the document is enough here, as the panel is still open in front of the canvas.
  await branch.waitFor({ state: "attached" });
  await page.locator("[data-onboarding-close-detail]").tap();
  // The parent has to be out of sight at this point, or the arrow below would have nothing to
  // prove.
  await expect.poll(() => Promise.all([isWhole(branch), isWhole(card(0))])).toEqual([true, false]);

  await branch.getByRole("button", { name: "Go to parent card" }).tap();
  await expect.poll(() => isWhole(card(0))).toBe(true);
});

test("a finger on a note moves the canvas, and a tap writes in it", async () => {
  const note = { question: "Ask about the subsidy", answer: "", parent: null, isNote: true };
  const { page, card, spotOn, view, stored } = await openBoard("android", "phone", [note]);
  const fingers = await Fingers.on(page);
  await fingers.slide(await spotOn(0), { x: 0, y: 100 });
  await fingers.up();
  expect(await view()).toEqual({ x: 20, y: 200, zoom: 1 });
  // The tap also has to set the caret behind the last word, since the mark is expected at the end.
  // The text of a note is stored where a card has its question.
  await card(0).getByRole("textbox").tap();
  await page.keyboard.type("!");
  await expect.poll(async () => (await stored(0))?.userMessage).toBe("Ask about the subsidy!");
});

test("on a tablet a mouse drags a card, and a double click opens the one that the panel would cover", async () => {
  const { page, box, spotOn, opened, stored } = await openBoard("android", "wide");
  const { mouse } = page;
  const { x, y } = await spotOn(2);
  await mouse.move(x, y);
  await mouse.down();
  // These 5 pixels only start the drag and are not counted. The next 150 take the card from 388 to
  // 538.
  await mouse.move(x + 5, y);
  await mouse.move(x + 155, y, { steps: 4 });
  await mouse.up();
  await expect.poll(() => stored(2)).toMatchObject({ position: { x: expect.closeTo(538) } });

  await mouse.click(x + 155, y);
  const panel = page.locator(".node-detail");
  await panel.waitFor();
  // 340 is the width of a card, so this is the space between its right edge and the panel. The
  // canvas must move until 24 pixels are left.
  const gapToPanel = async () => ((await panel.boundingBox())?.x ?? 0) - (await box(2)).x - 340;
  await expect.poll(gapToPanel).toBeCloseTo(24, 0);
  // The second click finds that the canvas has moved on.
  const other = await box(1);
  // Sends just the second press of a double click, now over card 1, which must not be opened by
  // it.
  await mouse.move(other.x + other.width - 10, other.y + 100);
  await mouse.down({ clickCount: 2 });
  await mouse.up({ clickCount: 2 });
  expect(await opened()).toEqual([2]);
});

test("a tap on the question opens the card, however close to its buttons", async () => {
  const { page, card, opened } = await openBoard("android", "phone");
  const button =
    (await card(0)
      .getByRole("button", { name: /^Delete/ })
      .boundingBox()) ?? expect.unreachable();
  // 8 pixels below the button's lower edge, where a finger could easily be taken to mean the
  // button.
  await (await Fingers.on(page)).tap({ x: button.x + button.width / 2, y: button.y + button.height + 8 });
  await expect.poll(opened).toEqual([0]);
});

test("a large canvas keeps few cards on the page, and opens a tile of its map", async () => {
  const { page, card, press, spotOn, view, opened } = await openBoard("android", "phone", manyCards(200));
  const fingers = await Fingers.on(page);
  const onPage = () => page.locator(".react-flow__node").count();

  // Cards that follow each other downwards are 25 apart in the list. Two slides up, 850 pixels in
  // all, bring card 101 onto the page, which was too far down before.
  await fingers.slide(await spotOn(26), { x: 0, y: -350 });
  await fingers.up();
  await fingers.slide(await spotOn(51), { x: 0, y: -500 });
  await fingers.up();
  await card(101).waitFor();
  expect(await onPage()).toBeLessThan(20);

  // The cards under both fingers leave the screen's middle and become tiles; the next touch must find all in order.
  await Promise.all([fingers.down({ x: 200, y: 120 }), fingers.down({ x: 200, y: 720 })]);
  // From 600 pixels apart to 60, so the zoom falls to a tenth, too small for whole cards.
  await fingers.moveBy({ x: 0, y: 270 }, { x: 0, y: -270 });
  await fingers.up();
  await expect.poll(onPage).toBeLessThan(3);

  await press("Fit view");
  // Zoom and shift are both waited for, because the tap below is worked out from a view that must
  // have come to rest.
  await expect.poll(async () => (await view()).zoom).toBe(0.05);
  await expect.poll(async () => (await view()).x).toBe(-46);
  const { x, y } = await view();
  // Aims at the middle of a tile: columns are 388 apart, 170 is half a card's width, and 280 is
  // the top of the row. Across, that is -46 + 4,826 × 0.05, about 195. Card 0 stands alone above,
  // so column 12, counted from 0, holds card 13.
  await fingers.tap({ x: x + (12 * 388 + 170) * 0.05, y: y + (280 + 70) * 0.05 });
  await expect.poll(opened).toEqual([13]);
});

test("arranging a large canvas leaves room for a tall card that has never been in sight", async () => {
  const tall = { question: "Why? ".repeat(40), answer: `![Chart](chart.png)${"\n\nHigh water.".repeat(30)}` };
  const cards = manyCards(100).map((card, index) => (index === 25 ? { ...card, ...tall } : card));
  const { phone, page, card, box, press, stored } = await openBoard("android", "phone", cards);
  // The tall card is not on the page, so its height cannot have been measured from a drawn card
  // before the arranging.
  expect(await card(25).count()).toBe(0);
  await press("Auto arrange");
  await expect.poll(async () => (await stored(25))?.position).toBeTruthy();

  const { canvasId, position } = (await stored(25)) ?? expect.unreachable();
  // Puts the corner of the tall card at (20, 100) of the screen: for a card at y 900, the shift
  // would be -800.
  const view = JSON.stringify({ x: 20 - (position?.x ?? 0), y: 100 - (position?.y ?? 0), zoom: 1 });
  // After the page that goes away has stored its own view.
  await page.addInitScript(`localStorage.setItem("mossferry.canvasViewport.${canvasId}", '${view}')`);
  await phone.restart();
  // First makes sure that the card is drawn at its full height, then measures the gap to card 50,
  // the next one below it.
  await expect.poll(async () => (await box(25)).height).toBeGreaterThan(300);
  const [upper, lower] = [await box(25), await box(50)];
  expect(lower.y - (upper.y + upper.height)).toBeCloseTo(80, 0);
});

test("in a wide browser the mouse drags and resizes, wheel and trackpad move the view, and keys do the rest", async () => {
  const { phone, page, card, box, press, view, opened, stored } = await openBoard("browser", "wide");
  const { mouse, keyboard } = page;
  const drag = async ({ x, y }: Point, dx: number, dy: number): Promise<void> => {
    await mouse.move(x, y);
    await mouse.down();
    // The first step only shows that it is a drag.
    await mouse.move(x + 5, y);
    await mouse.move(x + 5 + dx, y + dy, { steps: 4 });
    await mouse.up();
  };
  // The board does not have to begin at the window's left edge, so places on it are counted from
  // its own x.
  const board = (await page.locator(".canvas-board").boundingBox()) ?? expect.unreachable();

  await mouse.move(board.x + 420, 100);
  await mouse.wheel(8, -40);
  // The view goes a quarter of the wheel's way in the opposite direction: 8 gives -2 and -40 gives
  // +10.
  await expect.poll(view).toEqual({ x: 18, y: 110, zoom: 1 });
  await keyboard.down("Control");
  await mouse.wheel(0, 250);
  await mouse.wheel(0, 250);
  await keyboard.up("Control");
  // The two turns together halve the zoom, and the place under the mouse stays put. Across, that
  // place is 420 - 18 = 402 on the canvas, and 420 - 402 × 0.5 gives 219.
  await expect.poll(view).toEqual({ x: 219, y: 105, zoom: 0.5 });
  await mouse.wheel(0, -500);
  await expect.poll(view).toEqual({ x: 18, y: 110, zoom: 1 });

  const first = await box(0);
  await drag({ x: first.x + 150, y: first.y + 15 }, 200, -20);
  await expect.poll(() => stored(0)).toMatchObject({ position: { x: expect.closeTo(200), y: expect.closeTo(-20) } });
  await press("Auto arrange");
  // The parent is centred over its branches at 0 and 388, hence 194.
  await expect.poll(() => stored(0)).toMatchObject({ position: { x: 194, y: 0 } });
  // One undo for the arranging and one for the drag before it, which leads back to the start.
  await keyboard.press("Control+z");
  await keyboard.press("Control+z");
  await expect.poll(() => stored(0)).toMatchObject({ position: { x: 0, y: 0 } });
  expect(await opened()).toEqual([]);

  await card(1).click({ position: { x: 150, y: 15 } });
  await page.locator(".node-detail").waitFor();
  const second = await box(1);
  // Pulls at the lower right corner. Here the first 5 pixels count as well: 340 + 5 + 95 makes
  // 440.
  await drag({ x: second.x + second.width, y: second.y + second.height }, 95, 50);
  await expect
    .poll(() => stored(1))
    .toMatchObject({ size: { width: expect.closeTo(440, -1), height: expect.closeTo(second.height + 50, -1) } });

  // Typing has an undo of its own.
  await page.getByRole("textbox", { name: "Message" }).press("Control+z");
  await card(0).press("Enter");
  // The width is still 440, so the undo pressed in the text field did not reach the canvas and
  // take back the resizing.
  expect([await opened(), (await box(1)).width]).toEqual([[1, 0], expect.closeTo(440, -1)]);
  expect(await phone.accessibilityFaults()).toEqual([]);

  // A single click on the empty canvas leaves the card selected; it takes a double click to clear
  // the selection.
  await mouse.click(board.x + 450, 150);
  expect(await page.locator(".turn-node-selected").count()).toBe(1);
  await mouse.dblclick(board.x + 450, 150);
  await page.locator(".turn-node-selected").waitFor({ state: "detached" });

  await page.getByRole("img", { name: "Minimap" }).click({ position: { x: 150, y: 100 } });
  expect(await view()).toMatchObject({ x: expect.toSatisfy((x) => x < 0), zoom: 1 });
});
