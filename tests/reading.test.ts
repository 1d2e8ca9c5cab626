/*
 * Checks how the detail panel treats a reader's place: it follows a growing answer until the
 * reader takes over, then keeps the place through growth and a restart, and it can be paged,
 * resized and swiped shut. `startReading` signs in on a phone, adds a dictated model, has the
 * given answers completed and returns helpers bound to that page. Most comparisons of scroll
 * positions need an answer that is still growing, which is what `endless` is for. The last test
 * uses a canvas stored beforehand instead of a dictated model. All tests share one world but open
 * their own phones.
 */
import { afterAll, beforeAll, expect, test } from "vitest";
import { modelEffortKey } from "#engine/models/effort/effort-levels.ts";
import { addCloudCanvas, cloudOf } from "./cloud-canvases.ts";
import { addDictatedModel, type DictatedAnswer } from "./dictated-model.ts";
import { Fingers, type Point } from "./fingers.ts";
import { type Device, openWorld, type World } from "./whole-app.ts";

let world: World;
beforeAll(async () => {
  world = await openWorld();
});
afterAll(() => world.close());

/** Tall for its length: a second of it is more than a screen. */
const lines = (count: number): string => Array.from({ length: count }, (_, line) => `L${line}`).join("\n\n");
/** Grows for longer than a test may take. */
const endless = { text: lines(20_000) };

/**
 * Three rows of twelve cells: headings, separators and digits. The digits alone make 120
 * characters to a row, too wide for a phone, so the table has to scroll sideways.
 */
const wideTable = ["Column", "---", "0123456789"].map((cell) => `|${`${cell}|`.repeat(12)}`).join("\n");

/** Somebody with the detail panel open, who has had these answers one after the other. */
const startReading = async (screen: Device["screen"], answers: readonly DictatedAnswer[]) => {
  const phone = await world.openPhone("android", { screen });
  const { page } = phone;
  await phone.signIn("New account");
  const { dictate, choice } = await addDictatedModel(world, phone);
  await phone.restart();

  const scroller = page.locator(".node-detail-scroll");
  // `below` is what remains under the visible part: a height of 2000, scrolled to 1200 in a panel
  // 780 high, leaves 20. It is rounded because `scrollTop` may be fractional.
  const view = () =>
    scroller.evaluate(({ scrollTop, scrollHeight, clientHeight }) => ({
      top: scrollTop,
      height: scrollHeight,
      below: Math.round(scrollHeight - scrollTop - clientHeight),
    }));
  const ask = async (question: string, answer: DictatedAnswer): Promise<void> => {
    // The answer is dictated before the question is sent, so that it is there when the model is
    // called.
    dictate(answer);
    await page.locator(".composer-shell textarea").fill(question);
    await page.locator(".composer-send").click();
    await page.locator(".detail-turn:last-child", { hasText: question }).waitFor();
  };
  // Growth counts from the moment of the call, not from the start of the answer. On a finished
  // answer this would wait in vain.
  const grown = async (pixels: number): Promise<void> => {
    const { height } = await view();
    await expect.poll(async () => (await view()).height).toBeGreaterThan(height + pixels);
  };

  // Calls still under way have a null status and are left out.
  const answeredCalls = (): number =>
    world.network.faults.received({ host: "models", method: "POST" }).filter(({ status }) => status !== null).length;
  // Earlier calls must not count. If 3 were answered before, the loop waits for 5 after the first
  // question: the answer's and the title's.
  const callsBefore = answeredCalls();
  for (const [index, answer] of answers.entries()) {
    await ask(`Question ${index + 1}`, answer);
    // An enabled button of this kind is the sign to go on, so that the questions do not overtake
    // the answers.
    await page.locator("[data-mark-unread]:enabled").waitFor();
    // The call for the canvas's title follows the first answer, and would take what is dictated for the second.
    if (index === 0) await expect.poll(answeredCalls).toBeGreaterThanOrEqual(callsBefore + 2);
  }
  return {
    phone,
    page,
    choice,
    scroller,
    view,
    ask,
    grown,
    selectedQuestion: () => page.locator('.detail-turn[aria-current="true"] .detail-question').textContent(),
    expectFollowing: async (): Promise<void> => {
      // The answer has to grow first; a view that merely happened to be at the end would otherwise
      // pass for one that follows.
      await grown(300);
      await expect.poll(async () => (await view()).below).toBeLessThanOrEqual(1);
    },
    /** Waits for the view to come to rest while the answer grows, away from its end, and tells where. */
    expectStaying: async (): Promise<number> => {
      // Two looks with at least 200 pixels of growth between them must give the same `scrollTop`.
      // Polling allows for a scroll that is still running out.
      const rests = async (): Promise<boolean> => {
        const before = await view();
        await grown(200);
        return (await view()).top === before.top;
      };
      await expect.poll(rests).toBe(true);
      return (await view()).top;
    },
  };
};

test("by wheel and keys: an answer is followed until the reader takes over, and the place is kept", async () => {
  const reader = await startReading("wide", [{ text: lines(30) }]);
  const { phone, page, scroller, view, expectFollowing, expectStaying } = reader;
  await reader.ask("Question 2", endless);
  await reader.grown(900);
  await expectFollowing();

  await scroller.hover();
  await page.mouse.wheel(0, -120);
  await expectStaying();
  // The wheel is turned again with each look, because the answer may grow between reaching the end
  // and measuring.
  await expect.poll(() => page.mouse.wheel(0, 100_000).then(async () => (await view()).below)).toBeLessThanOrEqual(1);
  await expectFollowing();

  await scroller.press("Home");
  // The selection goes with the reading place: at the top the first question becomes the current
  // one, and its card on the canvas is selected as well.
  await expect.poll(reader.selectedQuestion).toBe("Question 1");
  await page.locator(".turn-node-selected", { hasText: "Question 1" }).waitFor();
  await page.getByRole("button", { name: "Go to bottom" }).click();
  await expectFollowing();
  expect(await reader.selectedQuestion()).toBe("Question 2");

  await scroller.press("PageUp");
  const place = await expectStaying();
  // While an answer is running, this button stops it. The text no longer grows after that, so the
  // place noted before can be compared after the restart.
  await page.locator(".composer-send").click();
  await page.locator(".detail-meta", { hasText: "Cancelled" }).waitFor();
  await phone.restart();
  await expect.poll(async () => (await view()).top).toBe(place);

  // From the canvas a card opens at its own top, below the turns that led to it.
  await page.locator(".turn-node-selected .turn-question").click();
  const topOf = async (selector: string) => (await page.locator(selector).boundingBox())?.y ?? Number.NaN;
  // A precision of -1 accepts a difference of less than 5, so anything between 7 and 17 pixels
  // will do. A missing element gives NaN and fails.
  await expect
    .poll(async () => (await topOf(".detail-turn:last-child")) - (await topOf(".detail-body")))
    .toBeCloseTo(12, -1);
  expect(phone.printed.filter((line) => line.startsWith("Uncaught"))).toEqual([]);
});

test("by mouse: a long path comes in pages, and the panel keeps its width and its type", async () => {
  const answers = Array.from({ length: 11 }, () => ({ text: "Yes." }));
  const { phone, page, scroller } = await startReading("wide", answers);
  const shown = () => page.locator(".detail-question").allTextContents();
  // Of the eleven turns on the path, the last three are shown at first; the pages reach the eight
  // before them.
  expect(await shown()).toEqual(["Question 9", "Question 10", "Question 11"]);
  await page.getByRole("button", { name: "Earlier turns" }).click();
  expect(await page.locator("[data-history-pagination] span").textContent()).toBe("Turns 1–8 of 10");
  await page.locator(".detail-turn", { hasText: "Question 2" }).dblclick({ position: { x: 10, y: 40 } });
  await page.locator(".turn-node-selected", { hasText: "Question 2" }).waitFor();
  // Selecting a turn in the middle does not cut the path, which still ends with the last question.
  // Going to the parent does: Question 1 then stands alone.
  expect((await shown()).at(-1)).toBe("Question 11");
  expect(await phone.accessibilityFaults()).toEqual([]);
  await page.getByRole("button", { name: "Go to parent", exact: true }).click();
  await expect.poll(shown).toEqual(["Question 1"]);

  // The window is 1280 wide, so an edge at 880 means a panel of 400. Dragging the edge to 730
  // makes it 550, the width expected below.
  await page.mouse.move(880, 400);
  await page.mouse.down();
  await page.mouse.move(730, 400, { steps: 3 });
  await page.mouse.up();
  await page.getByRole("button", { name: "Increase font size" }).click();
  await scroller.hover();
  await page.keyboard.down("Control");
  await page.mouse.wheel(0, -100);
  await page.keyboard.up("Control");
  const size = async () => [
    (await page.locator(".node-detail").boundingBox())?.width,
    await scroller.evaluate((element) => getComputedStyle(element).fontSize),
  ];
  await expect.poll(size).toEqual([550, "16px"]);
  await page.getByRole("button", { name: "Read full screen" }).click();
  // Full screen changes the width alone; the type stays, and Escape brings the 550 back.
  expect(await size()).toEqual([1_280, "16px"]);
  // Tries to focus the enabled buttons of the canvas one by one and reports whether any took it.
  // Behind a full-screen panel none may, or the Tab key would lead to something covered.
  const canvasTakesFocus = () =>
    page.locator(".canvas-main button:enabled").evaluateAll((buttons) =>
      buttons.some((button) => {
        button.focus();
        return document.activeElement === button;
      }),
    );
  await expect.poll(canvasTakesFocus).toBe(false);
  await page.keyboard.press("Escape");
  await expect.poll(canvasTakesFocus).toBe(true);
  expect(await size()).toEqual([550, "16px"]);
  await phone.restart();
  await expect.poll(size).toEqual([550, "16px"]);
});

test("by thumb: a drag takes over, a selection stays in its text, and a swipe closes", async () => {
  const reader = await startReading("phone", [{ text: `Before.\n\n${wideTable}\n\nAfter.` }]);
  const { phone, page, expectFollowing, expectStaying } = reader;
  const panel = page.locator(".node-detail");
  const fingers = await Fingers.on(page);
  // `slide` leaves the finger on the glass, so it is lifted here before the next gesture.
  const drag = (from: Point, way: Point): Promise<void> => fingers.slide(from, way).then(() => fingers.up());
  expect(await phone.accessibilityFaults()).toEqual([]);

  await reader.ask("Question 2", endless);
  await reader.grown(900);
  await expectFollowing();
  // Pulling the text down by 200 pixels scrolls up, away from the end, and has to stop the
  // following.
  await drag({ x: 200, y: 250 }, { x: 0, y: 200 });
  await expectStaying();
  await page.getByRole("button", { name: "Go to bottom" }).tap();
  await expectFollowing();

  // A keyboard takes the lower part of the window: the end stays in sight, and the buttons do not rise over the text.
  const buttonsTop = async () => (await page.locator(".reading-position").boundingBox())?.y;
  // Noted before the keyboard opens, since the buttons must stay within 5 pixels of this place in
  // the shortened window.
  const restingTop = await buttonsTop();
  await page.locator(".composer-shell textarea").tap();
  await page.setViewportSize({ width: 390, height: 520 });
  await expectFollowing();
  expect(await buttonsTop()).toBeCloseTo(restingTop ?? 0, -1);
  await page.setViewportSize({ width: 390, height: 844 });

  await page.getByRole("button", { name: "Go to top" }).tap();
  // The answer is still growing, so this also shows that growth does not pull the reader away from
  // the top.
  expect(await expectStaying()).toBeLessThanOrEqual(2);

  await page.evaluate(() => {
    // The selection starts in the first answer's "Before." and reaches into the second answer. It
    // is expected to be cut back to the end of the first, at "After."; the `s` flag lets the
    // pattern span lines.
    const [from, to] = [...document.querySelectorAll(".node-detail .markdown-body")].map((text) =>
      text.querySelector("p"),
    );
    if (from && to) getSelection()?.setBaseAndExtent(from, 0, to, 1);
  });
  const selected = () => page.evaluate(() => getSelection()?.toString().trim());
  await expect.poll(selected).toMatch(/^Before\..*After\.$/s);
  // Text is selected, so this sideways drag must not close the panel. The selection is removed
  // afterwards, so that it plays no part in the drags that follow.
  await drag({ x: 100, y: 180 }, { x: 120, y: 0 });
  await page.evaluate(() => getSelection()?.removeAllRanges());

  // Twenty pixels below its upper edge the finger lands on the table, where a sideways drag should
  // move the table and not the panel.
  const tableY = ((await panel.locator("table").boundingBox())?.y ?? 0) + 20;
  await drag({ x: 100, y: tableY }, { x: 120, y: 0 });
  // This one goes 40 down for 60 across and must leave the panel open; the swipe that closes it
  // further on goes 20 down for the same 60.
  await drag({ x: 100, y: 30 }, { x: 60, y: 40 });
  // A swipe that had been taken would have moved the panel by now.
  expect(await panel.boundingBox()).toMatchObject({ x: 0 });
  expect(await page.locator(".react-flow__node:visible").count()).toBe(0);
  // Has to run before the swipe, as it looks at the canvas frame by frame while the panel is away
  // from the left edge. The loop ends once the panel has left the document; the set can still be
  // read through the handle.
  const seenBehind = await panel.evaluateHandle((element) => {
    const seen = new Set<string>();
    const look = (): void => {
      const card = document.querySelector(".react-flow__node");
      if (card && element.getBoundingClientRect().left > 0) seen.add(getComputedStyle(card).visibility);
      if (element.isConnected) requestAnimationFrame(look);
    };
    look();
    return seen;
  });
  await drag({ x: 100, y: 180 }, { x: 60, y: 20 });
  await panel.waitFor({ state: "detached" });
  expect(await seenBehind.evaluate((seen) => [...seen])).not.toContain("hidden");
});

test("on a tablet: thoughts unfold and are followed, and the edge moves only for a finger that holds it", async () => {
  const reader = await startReading("phone", [{ text: "Yes." }]);
  const { phone, page, choice } = reader;
  await page.setViewportSize({ width: 1_100, height: 800 });
  // Both maps use the same key from `modelEffortKey`, so the effort chosen for the model is one of
  // those offered for it.
  await page.evaluate(
    (model) =>
      api.settings.set({
        chatAdvancedMode: true,
        customReasoningEffortsByModel: { [model]: ["high"] },
        reasoningEffortByModel: { [model]: "high" },
      }),
    modelEffortKey(choice.providerId, choice.model),
  );
  await phone.restart();

  await reader.ask("Question 2", { reasoning: lines(60), text: "So." });
  const thoughts = page.locator(".reasoning .markdown-body");
  // Sixty lines run from L0 to L59, so L59 shows that the thoughts have arrived to their end.
  await expect.poll(() => thoughts.textContent()).toContain("L59");
  await page.locator(".detail-turn:last-child > .markdown-body", { hasText: "So." }).waitFor();
  await expect.poll(async () => (await reader.view()).below).toBeLessThanOrEqual(1);
  await page.getByRole("button", { name: "Reasoning returned by model" }).tap();
  await thoughts.waitFor({ state: "detached" });

  const fingers = await Fingers.on(page);
  const width = async () => (await page.locator(".node-detail").boundingBox())?.width;
  // In a window of 1100 a panel 400 wide has its edge at 700.
  const edge = { x: 700, y: 300 };
  // A finger that slides at once has not taken hold of the edge, so the width stays at 400.
  await fingers.slide(edge, { x: -100, y: 0 });
  await fingers.up();
  expect(await width()).toBe(400);
  await fingers.down(edge);
  // Moving before this mark appears would be the same quick slide as above. Once the edge is held,
  // 100 pixels to the left turn 400 into 500.
  await page.locator(".detail-resize[data-active]").waitFor();
  await fingers.moveBy({ x: -100, y: 0 });
  await fingers.up();
  await expect.poll(width).toBe(500);
});

test("who touches the text while the turns above are still being set keeps it before them", async () => {
  const person = await world.backend.auth.accounts.create();
  // A hundred headings with a formula each, repeated three times below, give 300 formulas to set,
  // enough to be still at work when the finger comes.
  const steps = Array.from({ length: 100 }, (_, step) => `## Step ${step}\n\n$$\n\\frac{a}{b_{${step}}}\n$$\n\n`);
  await addCloudCanvas(await cloudOf(world, person), "Tides", [
    { question: "How?", answer: steps.join("").repeat(3), parent: null },
    { question: "And then?", answer: lines(40), parent: 0 },
  ]);
  const phone = await world.openPhone("android", { screen: "phone" });
  const { page } = phone;
  await phone.signIn(person.email);
  await phone.workspace();
  // An answer is set by a piece a frame.
  await page.evaluate(() => {
    // The original function is kept in a constant; without it the replacement would call itself.
    // Each drawing now comes 50 milliseconds late, and this has to be in place before the card is
    // tapped.
    const { requestAnimationFrame } = window;
    window.requestAnimationFrame = (draw) => requestAnimationFrame(() => setTimeout(draw, 50));
  });
  await page.locator(".turn-question", { hasText: "And then?" }).tap();
  const unread = page.locator(".node-detail .markdown-unread");
  // The touch must fall while some text is still unset, and the measurement must wait until none
  // is left.
  await unread.waitFor({ state: "attached" });
  const fingers = await Fingers.on(page);
  await fingers.down({ x: 200, y: 400 });
  await fingers.up();
  await unread.waitFor({ state: "detached" });
  const topOf = async (selector: string) => (await page.locator(selector).boundingBox())?.y ?? Number.NaN;
  // All the text set above in the meantime must not have pushed the second turn from its place,
  // about 12 pixels below the top of the body.
  expect((await topOf(".detail-turn:last-child")) - (await topOf(".detail-body"))).toBeCloseTo(12, -1);
});
