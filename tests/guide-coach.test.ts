/*
 * Checks on an emulated phone that the guide's coach keeps clear of the composer and that a card
 * it points at is scrolled into view below it. The tests share one world, and each signs a new
 * account in on a phone of its own. The two helpers at the top are sent into the page and run
 * there, so they can use nothing from this module. The tests poll what they measure, as the layout
 * takes a moment to settle after a change.
 */
import { afterAll, beforeAll, expect, test } from "vitest";
import { addCloudCanvas, cloudOf, manyCards } from "./cloud-canvases.ts";
import { openWorld, type World } from "./whole-app.ts";

let world: World;
beforeAll(async () => {
  world = await openWorld();
});
// The question mark matters when openWorld has failed: world is then undefined, and a second error
// here would hide the first.
afterAll(() => world?.close());

/** Runs in the page. How far the coach covers the composer, or sticks out of the window, in pixels. */
const misplacement = (): number => {
  const coach = document.querySelector(".onboarding-coach");
  const composer = document.querySelector(".composer-shell");
  // NaN never equals 0, so a poll goes on until both elements are there.
  if (!coach || !composer) return Number.NaN;
  if (getComputedStyle(coach).visibility === "hidden") return 0;
  const [one, other] = [coach.getBoundingClientRect(), composer.getBoundingClientRect()];
  // The overlap is the smaller of the shared width and the shared height, and negative as soon as
  // the two are apart in one direction. A coach that ends at 500 over a composer that starts at
  // 480 and shares 300 pixels of width gives 20.
  const covered = Math.min(
    Math.min(one.right, other.right) - Math.max(one.left, other.left),
    Math.min(one.bottom, other.bottom) - Math.max(one.top, other.top),
  );
  return Math.max(0, covered, -one.left, -one.top, one.right - innerWidth, one.bottom - innerHeight);
};

/** Runs in the page. What changes on it within half a second. */
const changes = (): Promise<number> =>
  new Promise((done) => {
    let count = 0;
    const observer = new MutationObserver((records) => {
      count += records.length;
    });
    observer.observe(document, { subtree: true, childList: true, attributes: true, characterData: true });
    setTimeout(() => {
      observer.disconnect();
      done(count);
    }, 500);
  });

test("the coach of the guide finds a place beside the composer in every window, and then rests", async () => {
  const phone = await world.openPhone("android", { screen: "phone", guided: true });
  const { email } = await world.backend.auth.accounts.create();
  await phone.signIn(email);
  const { page } = phone;
  await page.locator("[data-guide-target]").waitFor();

  const upright = { width: 390, height: 844 };
  const windows = [upright, { width: 320, height: 640 }, { width: 844, height: 390 }, { width: 1280, height: 860 }];
  for (const window of windows) {
    await page.setViewportSize(window);
    // The half second of watching comes first, so the place is measured on a page that has just
    // been quiet. A coach that keeps moving between two places fails here even if both are good.
    await expect.poll(async () => [await page.evaluate(changes), await page.evaluate(misplacement)]).toEqual([0, 0]);
  }

  await page.setViewportSize(upright);
  await page.locator(".composer-shell textarea").tap();
  // Keyboards of all sizes.
  for (const height of [560, 500, 420, 340]) {
    // Only the height shrinks, as under a keyboard; the width stays 390.
    await page.setViewportSize({ ...upright, height });
    await expect.poll(() => page.evaluate(misplacement)).toBe(0);
  }
});

test("a card that the guide points at comes into view below the coach, from however far away", async () => {
  const person = await world.backend.auth.accounts.create();
  const { canvasId, cardIds } = await addCloudCanvas(await cloudOf(world, person), "Tides", manyCards(100));
  const phone = await world.openPhone("android", { screen: "phone" });
  const { page } = phone;
  await phone.signIn(person.email);
  await phone.workspace();
  await page.locator(".canvas-board[data-zoom]").waitFor();

  // On so large a canvas it is not even on the page.
  const nodeId = cardIds[99] ?? expect.unreachable();
  const detail = { canvasId, nodeIds: [nodeId], top: 300, bottom: 800, enlarge: true };
  await page.evaluate((request) => {
    window.dispatchEvent(new CustomEvent("mossferry:guide-focus", { detail: request }));
  }, detail);
  const card = page.locator(`.react-flow__node[data-id="${nodeId}"]`);
  await expect
    .poll(async () => {
      // A card that is not on the page has no box and counts as all zeros, which fails at x >= 20.
      // The limits repeat top and bottom of the request: a card 450 high has to start between 300
      // and 350.
      const { x = 0, y = 0, width = 0, height = 0 } = (await card.boundingBox()) ?? {};
      return x >= 20 && Math.round(width) === 340 && y >= 300 && y + height <= 800;
    })
    .toBe(true);
});
