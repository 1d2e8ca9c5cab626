/*
 * Checks that an answer's text appears before its related picture, that the picture then takes its
 * place among the answer's blocks without moving the text being read, and that an unreachable
 * picture host leaves the answer whole. The tests share one world, opened with a picture host, so
 * a fault added to its network lasts beyond the test that added it unless it is used up or
 * cleared. The first test holds the search back, measures the page, lets the search go and
 * measures again; in another order there would be nothing to compare.
 */
import { afterAll, beforeAll, expect, test } from "vitest";
import { createPictureHost } from "#emulators/web/pictures/picture-host.ts";
import { type Device, openWorld, type Person, type Phone, type World } from "./whole-app.ts";

let world: World;
beforeAll(async () => {
  world = await openWorld(createPictureHost());
});
afterAll(() => world.close());

/** Somebody's phone, on which answers may have pictures. */
const openFor = async (person: Person, device: Device): Promise<Phone> => {
  // The spread comes last, so a device may override the default screen; `{ locale: "zh-CN" }`
  // keeps it.
  const phone = await world.openPhone("android", { screen: "phone", ...device });
  await phone.signIn(person.email);
  return phone;
};

const ask = async ({ page }: Phone, question: string): Promise<void> => {
  await page.locator(".composer-shell textarea").fill(question);
  await page.locator(".composer-send").tap();
  // This waits for the question's own turn, not for an answer, so callers have to wait for that
  // themselves.
  await page.locator(".detail-turn", { hasText: question }).waitFor();
};

/** The answer's blocks in their order, with pictures by their captions. */
const blocksOf = ({ page }: Phone) =>
  page
    .locator(".detail-turn:last-child .markdown-run > *")
    .evaluateAll((blocks) =>
      blocks.map((block) => block.querySelector("figcaption")?.textContent ?? block.textContent),
    );

/** Holds the next search up until the returned function is called. */
const holdSearch = (): (() => void) => {
  // The promise stays open until the caller uses `resolve`, and the matching request waits for it
  // in `before`. Call this ahead of the question, or the search may already have gone out. With
  // `times: 1` the fault serves a single request.
  const { promise, resolve } = Promise.withResolvers<void>();
  world.network.faults.add({ match: { path: "/w/api.php" }, times: 1, before: () => promise });
  return resolve;
};

/** Waits for the complete answer, and returns where this text stands once it stands still. */
const settledAt = async ({ page }: Phone, text: string): Promise<() => Promise<number>> => {
  const top = async () => Math.round((await page.getByText(text).last().boundingBox())?.y ?? Number.NaN);
  await page.getByText(/^(?:Branching from|从「)/).waitFor();
  // NaN equals nothing, itself included. The first look can therefore not count as standing still,
  // and neither can a text that has no box yet; it takes two equal positions in a row.
  let before = Number.NaN;
  const standsStill = async (): Promise<boolean> => {
    // A busy page may still have to set the rest.
    await page.evaluate(() => new Promise<void>((done) => requestIdleCallback(() => done())));
    const now = await top();
    const isSame = now === before;
    before = now;
    return isSame;
  };
  await expect.poll(standsStill).toBe(true);
  // The function is handed back instead of a number, so that the same text can be measured again
  // after the page has changed.
  return top;
};

test("what a bird looks like: the answer at once, then its picture, here and on the other phone", async () => {
  const person = await world.backend.auth.accounts.create();
  const phone = await openFor(person, {});
  await phone.page.locator(".composer-shell").getByRole("button", { name: "Response images" }).tap();
  await phone.page.locator(".composer-shell").getByRole("button", { name: "Web search" }).tap();
  const letSearch = holdSearch();
  await ask(phone, "What does a kingfisher look like?");
  const introduction = await settledAt(phone, "The common kingfisher is a small bird");
  await phone.page.getByText("Finding relevant images…").waitFor();
  const top = await introduction();
  const answer = await blocksOf(phone);
  letSearch();
  // The picture belongs after the first block: blocks A, B, C become A, caption, B, C.
  const pictured = [
    answer[0],
    "Kingfisher at the ferry (sample) · Ann & Tom O'Hara · CC BY-SA 4.0",
    ...answer.slice(1),
  ];
  await expect.poll(() => blocksOf(phone)).toEqual(pictured);
  const picture = phone.page.getByRole("link", { name: "Open image source: Kingfisher at the ferry (sample)" });
  // `naturalWidth` is 0 until an image has loaded, so this proves more than that the figure is in
  // place.
  await expect.poll(() => picture.locator("img").evaluate((image: HTMLImageElement) => image.naturalWidth)).toBe(1_280);
  expect(await introduction()).toBe(top);
  expect(await phone.accessibilityFaults()).toEqual([]);

  await phone.restart();
  await expect.poll(() => blocksOf(phone)).toEqual(pictured);
  const other = await openFor(person, { locale: "zh-CN" });
  await other.page.locator(".turn-question").tap();
  await expect.poll(() => blocksOf(other)).toEqual(pictured);

  // Whoever reads on keeps the line under their eyes when a picture comes in above it.
  await other.page.setViewportSize({ width: 390, height: 460 });
  // The first hold was used up by the first search, so the second question needs its own.
  const letSearchAgain = holdSearch();
  await ask(other, "翠鸟长什么样？");
  await settledAt(other, "这是模拟的回答");
  await other.page.locator(".node-detail-scroll").hover();
  await other.page.mouse.wheel(0, -5);
  // The wheel has moved the text, so its place is measured anew before the picture may come in.
  const lastLine = await settledAt(other, "这是模拟的回答");
  const line = await lastLine();
  const images = other.page.getByRole("region", { name: "相关图片" }).getByText("翠鸟 · CC0");
  letSearchAgain();
  // Waiting for `attached` is enough, since the picture comes in above the line and may lie
  // outside the short window.
  await images.waitFor({ state: "attached" });
  expect(await lastLine()).toBe(line);
  expect([...phone.printed, ...other.printed].filter((text) => text.startsWith("Uncaught"))).toEqual([]);
});

test("without a network for pictures, a sentence says so, and the answer stays as it is", async () => {
  const phone = await openFor(await world.backend.auth.accounts.create(), { screen: "phone" });
  const { page } = phone;
  // Without `times` this fault stays until `clear()` at the end of the test.
  world.network.faults.add({ match: { host: "pictures" }, drop: "before" });
  await page.locator(".composer-shell").getByRole("button", { name: "Response images" }).tap();
  await ask(phone, "Show me a photo of a kingfisher");
  await page.getByText("Could not reach the image service; try again later").waitFor();
  expect((await blocksOf(phone))[0]).toMatch(/^The common kingfisher is a small bird/);
  expect(await page.locator(".related-images").count()).toBe(0);
  world.network.faults.clear();
});
