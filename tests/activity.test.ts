/*
 * Follows what agents and models report to the user: toasts, unread counts, and the list of
 * activity. The first test has one account on two phones and a second account on one of them.
 * Conversations are started through `api` inside the page, `watchToasts` counts what appears on
 * each screen, and an action on one phone is then looked for on the other. The second test checks
 * that a notice does not cover the button that undoes a deletion.
 */
import type { Page } from "playwright-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import { projectPath } from "#emulators/computer/home/home-folder.ts";
import { openAiProviderId } from "#engine/models/built-in/provider-table.ts";
import { codexAgentProviderId, newId } from "#engine/shared/identifiers.ts";
import { addCloudCanvas, cloudOf } from "./cloud-canvases.ts";
import { Fingers } from "./fingers.ts";
import { openWorld, type Phone, type World } from "./whole-app.ts";

let world: World;
beforeAll(async () => {
  world = await openWorld();
});
afterAll(() => world?.close());

/** Notes every toast that comes onto the screen, also after a restart. */
const watchToasts = async (page: Page): Promise<() => Promise<readonly string[]>> => {
  const watch = (): void => {
    // The list lives in the page and begins empty with each load, so after a restart the counts
    // start from zero.
    const seen: string[] = [];
    Object.assign(globalThis, { seenToasts: seen });
    new MutationObserver((changes) => {
      for (const node of changes.flatMap(({ addedNodes }) => [...addedNodes])) {
        // Only an added node that is itself a notice counts. Changes inside a notice that is
        // already there add nothing.
        if (node instanceof HTMLElement && node.matches(".notice")) seen.push(node.textContent ?? "");
      }
    }).observe(document, { childList: true, subtree: true });
  };
  // The init script serves later loads only. The page that is already open needs the call below.
  await page.addInitScript(watch);
  await page.evaluate(watch);
  return () => page.evaluate(() => (globalThis as unknown as { seenToasts: readonly string[] }).seenToasts);
};

const startChat = ({ page }: Phone, content: string) =>
  page.evaluate(
    async (message) => {
      const { id: canvasId } = await api.canvas.create();
      await api.node.send({ ...message, canvasId, parentId: null });
    },
    { content, providerId: openAiProviderId, model: "gpt-6-luna" },
  );

const startAgent = ({ page }: Phone, content: string) =>
  page.evaluate(
    async ({ deliveryId, directory, ...message }) => {
      let [device] = await api.remoteAgent.devices();
      // Asks until the account's computer is listed, as the phone may not know of it yet. The
      // message needs the device's id and epoch.
      while (!device) [device] = await api.remoteAgent.devices();
      const { id: canvasId } = await api.canvas.create();
      const remoteTarget = { deviceId: device.id, epoch: device.epoch, directory };
      await api.node.send({
        ...message,
        deliveryId,
        canvasId,
        parentId: null,
        execution: { type: "codex", remoteTarget },
      });
    },
    {
      content,
      providerId: codexAgentProviderId,
      model: "gpt-5.5-codex",
      deliveryId: `delivery:${newId()}`,
      directory: projectPath,
    },
  );

test("what ends, fails and asks finds the user once on each phone, and is read on both", async () => {
  const [mei, lin] = [await world.backend.auth.accounts.create(), await world.backend.auth.accounts.create()];
  await world.openComputer(mei, { name: "Study" });
  // Both phones open this canvas. Without one, they would open the first that comes, and its question would ask by itself.
  await addCloudCanvas(await cloudOf(world, mei), "Tides", []);
  const near = await world.openPhone("android", { screen: "phone" });
  const far = await world.openPhone("android", { screen: "wide" });
  const answer = Promise.withResolvers<void>();
  await near.signIn(lin.email);
  // Holds back the answer to the second account until `answer` is resolved, so that it ends while
  // the other account is on screen.
  const held = { match: { method: "POST", path: "/model-proxy/" }, before: () => answer.promise };
  world.network.faults.add(held);
  // Sent as the account that is about to leave the screen. The next sign-in adds an account and
  // keeps this one.
  await startChat(near, "Count to 12");
  await near.signIn(mei.email, "add-account");
  await far.signIn(mei.email);
  const toasts = { near: await watchToasts(near.page), far: await watchToasts(far.page) };
  // Gives two counts, the near phone first. `[1, 1]` means once on each, so a repeated toast fails
  // as well as a missing one.
  const matching = async (words: string) =>
    [await toasts.near(), await toasts.far()].map((seen) => seen.filter((text) => text.includes(words)).length);
  const unread = ({ page }: Phone) =>
    page.locator("[data-activity-envelope-icon] .badge").evaluateAll(([badge]) => badge?.getAttribute("data-count"));

  // Started on one phone only, and yet both have to tell of it.
  await startAgent(near, "!fail The harbour is closed");
  await expect.poll(() => matching("Conversation failed")).toEqual([1, 1]);
  await startAgent(near, "!ask");
  await expect.poll(() => matching("Your answer is needed")).toEqual([1, 1]);
  // The failure and the question make two.
  await expect.poll(() => unread(near)).toBe("2");
  await expect.poll(() => unread(far)).toBe("2");

  answer.resolve();
  world.network.faults.clear();
  // Only the near phone has this account, so the far one must stay silent.
  await expect.poll(() => matching(lin.email)).toEqual([1, 0]);

  const { page } = near;
  await page.locator("[data-canvas-inbox]").first().waitFor({ state: "attached" });
  await page.getByRole("button", { name: "Show canvas list" }).click();
  await page.getByRole("button", { name: "Activity for all canvases" }).click();
  const list = page.getByRole("dialog", { name: "Activity" });
  await list.getByText("The harbour is closed").first().waitFor();
  expect(await near.accessibilityFaults()).toEqual([]);
  const row = list.locator("[data-inbox-row]").filter({ hasText: "The harbour is closed" });
  const fingers = await Fingers.on(page);
  const swipe = async (x: number): Promise<void> => {
    const { y = 0 } = (await row.boundingBox()) ?? {};
    // The way is centred on 195: a swipe of 200 begins at 95, one of -200 at 295. The start lies
    // 40 below the row's upper edge.
    await fingers.slide({ x: 195 - x / 2, y: y + 40 }, { x, y: 0 });
    await fingers.up();
  };
  await swipe(200);
  // The swipe to the right marks the row as read, and the other phone's count falls from 2 to 1.
  await expect.poll(() => unread(far)).toBe("1");
  // The next swipe has to wait until the action of this one has left the list.
  await list.locator("[data-inbox-swipe-action]").waitFor({ state: "detached" });
  // The opposite direction sets a flag, which must reach the other phone too.
  await swipe(-200);
  await far.page.locator("[data-activity-flag-icon]").waitFor();
  await list.locator("[data-inbox-swipe-action]").waitFor({ state: "detached" });
  // A tap opens the conversation itself: the list goes away and the card's detail shows the text.
  await row.getByRole("button").first().click();
  await list.waitFor({ state: "detached" });
  await page.locator(".node-detail").getByText("The harbour is closed").first().waitFor();

  // The list of canvases may have made room for the card that arrived.
  await far.page.locator('[data-onboarding-activity=""]').dispatchEvent("click");
  await far.page.getByRole("button", { name: "Mark all as read" }).click();
  const marks = ({ page: on }: Phone) => on.locator("[data-activity-envelope-icon]").count();
  await expect.poll(() => Promise.all([marks(near), marks(far)])).toEqual([0, 0]);

  for (const phone of [near, far]) await phone.restart();
  // The question still waits.
  await expect.poll(() => matching("Your answer is needed")).toEqual([1, 1]);
  // Checked after the question has come, so the start had time to show toasts. The failure was
  // read and must not return.
  expect(await matching("Conversation failed")).toEqual([0, 0]);
  // The question's toast came again, but what was marked as read stays read.
  expect(await Promise.all([marks(near), marks(far)])).toEqual([0, 0]);
  expect([...near.printed, ...far.printed].filter((line) => line.startsWith("Uncaught"))).toEqual([]);
});

test("a notice leaves the deletion in reach that can still be undone", async () => {
  const person = await world.backend.auth.accounts.create();
  await world.openComputer(person, { name: "Study" });
  const note = { question: "Bread", answer: "", parent: null, isNote: true };
  // The canvas holds this one card, so the class alone finds it below.
  await addCloudCanvas(await cloudOf(world, person), "Shopping", [note]);
  const phone = await world.openPhone("android", { screen: "phone" });
  await phone.signIn(person.email);
  const { page } = phone;
  const card = page.locator(".react-flow__node");
  await card.waitFor();
  await startAgent(phone, "!ask");
  // The notice must be on screen before the card is deleted, otherwise the two would not meet.
  await page.getByText("Your answer is needed").waitFor();

  await card.getByRole("button", { name: "Delete this card" }).tap();
  // Playwright taps only what would receive the touch, so a notice lying over the button would
  // fail here.
  await page.getByRole("status").getByRole("button", { name: "Undo" }).tap();
  await card.waitFor();
});
