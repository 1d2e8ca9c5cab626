/*
 * Drives two parts of the guide by the events that they listen to, without playing the tour before
 * them: bringing a distant card into view, and teaching the swipes of the activity list. The
 * second part works on the card that the first has brought up, so the order within the test
 * matters. At the end the page must have heard that the lesson was completed, and nothing else.
 */
import { afterAll, beforeAll, expect, test } from "vitest";
import { addCloudCanvas, cloudOf, manyCards } from "./cloud-canvases.ts";
import { Fingers } from "./fingers.ts";
import { openWorld, type World } from "./whole-app.ts";

let world: World;
beforeAll(async () => {
  world = await openWorld();
});
afterAll(() => world?.close());

test("the card that the guide points at comes into view, and newcomers learn the activity list on it", async () => {
  const person = await world.backend.auth.accounts.create();
  const { canvasId, cardIds } = await addCloudCanvas(await cloudOf(world, person), "Tides", manyCards(100));
  const phone = await world.openPhone("android", { screen: "phone" });
  const { page } = phone;
  await phone.signIn(person.email);
  await phone.workspace();
  await page.locator(".canvas-board[data-zoom]").waitFor();
  const nodeId = cardIds[99] ?? expect.unreachable();
  // A function for the page takes a single argument, so name and detail travel together in one
  // object.
  const send = (name: string, detail: object) =>
    page.evaluate((event) => window.dispatchEvent(new CustomEvent(event.name, { detail: event.detail })), {
      name,
      detail,
    });

  // It is far away, and on so large a canvas not even on the page.
  await send("mossferry:guide-focus", { canvasId, nodeIds: [nodeId], top: 300, bottom: 800, enlarge: true });
  const card = page.locator(`.react-flow__node[data-id="${nodeId}"]`);
  await expect
    .poll(async () => {
      // The box is read anew on each poll, as the canvas may still be moving. Without a box all
      // values are 0 and the check fails.
      const { x = 0, y = 0, width = 0, height = 0 } = (await card.boundingBox()) ?? {};
      return x >= 20 && Math.round(width) === 340 && y >= 300 && y + height <= 800;
    })
    .toBe(true);

  // The handle keeps the array in the page, where the listeners go on filling it until jsonValue
  // reads it at the end. They have to be there before the lesson starts.
  const heard = await page.evaluateHandle(() => {
    const names: string[] = [];
    for (const name of ["mossferry:activity-guide-complete", "mossferry:activity-guide-end"]) {
      window.addEventListener(name, () => names.push(name));
    }
    return names;
  });
  await page.locator(".canvas-status-panel [data-canvas-inbox]").click();
  const list = page.getByRole("dialog", { name: "Activity" });
  await send("mossferry:activity-guide-start", { nodeId });
  const coach = page.getByRole("region", { name: "Getting started" });
  const fingers = await Fingers.on(page);
  const row = list.locator("[data-activity-guide-target] [data-inbox-row]");
  for (const [title, x] of [
    ["Mark this activity read", 200],
    ["Mark it unread again", 200],
    ["Add a flag", -200],
  ] as const) {
    await coach.getByRole("heading", { name: title }).waitFor();
    await list.locator("[data-inbox-swipe-action]").waitFor({ state: "detached" });
    const { y } = (await row.boundingBox()) ?? expect.unreachable();
    // The slide has its middle at 195, half of a screen 390 wide: 200 runs from 95 to 295, and
    // -200 from 295 to 95. The height is measured anew for each title, as the row may have moved.
    await fingers.slide({ x: 195 - x / 2, y: y + 30 }, { x, y: 0 });
    await fingers.up();
  }
  await coach.getByRole("heading", { name: "Activity controls and icons" }).waitFor();
  expect(await phone.accessibilityFaults()).toEqual([]);
  await coach.getByRole("button", { name: "Continue tour" }).click();
  await list.waitFor({ state: "detached" });
  // Since both names are listened for, this also shows that the lesson was not reported as ended
  // early, nor as completed twice.
  expect(await heard.jsonValue()).toEqual(["mossferry:activity-guide-complete"]);
  expect(phone.printed.filter((line) => line.startsWith("Uncaught"))).toEqual([]);
});
