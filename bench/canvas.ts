import { setTimeout as wait } from "node:timers/promises";
import type { Browser, Page } from "playwright-core";
import { placeNewCards } from "#ui/canvas/board/cards/place-new-cards.ts";
import type { Viewport } from "#ui/canvas/board/view-geometry.ts";
import { lateClickMs } from "#ui/shared/gestures/ghost-click.ts";
import { launchBrowser } from "../tests/browser.ts";
import { addCloudCanvas, cloudOf, manyCards } from "../tests/cloud-canvases.ts";
import { Fingers, type Point } from "../tests/fingers.ts";
import { openScriptPage } from "../tests/script-page.ts";
import { openWorld, screens, type World } from "../tests/whole-app.ts";
import { framesPerSecond, slowDown, timeOpening, watchChanges } from "./canvas/page-watching.ts";
import { median } from "./shared/median.ts";

/**
 * A canvas of 1,000 cards in the built app, on a phone whose processor is slowed four times, beside the bare node-graph
 * component with as many empty boxes and no lines: how long it takes to open, and the frames while real touches pan and
 * zoom it. Then what a first touch puts on the page, and what changes while nobody does anything.
 * Arguments name the parts to run, all of them if none is named; with "ios" the phone is one of that kind.
 */
const allParts = ["whole", "near", "far", "pinch", "idle", "touch", "streaming"] as const;
type Part = (typeof allParts)[number];

const phoneKind = process.argv.includes("ios") ? "ios" : "android";
const named = process.argv.slice(2).filter((word) => word !== phoneKind);
const parts: readonly Part[] = allParts.filter((part) => named.length === 0 || named.includes(part));
if (parts.length < new Set(named).size) throw new Error(`The parts are: ${allParts.join(", ")}`);

const cards = manyCards(1_000);
const rounds = 5;
const gestureMs = 2_000;
/** Longer than from one sync to the next. */
const idleMs = 20_000;

/** The middle of the canvas, in the middle of the screen. */
const viewAt = (zoom: number): Viewport => ({ x: 195 - 4_800 * zoom, y: 422 - 5_700 * zoom, zoom });

/** Where the fingers are, from 0 to 1 of a gesture's time. */
type Gesture = (share: number) => readonly Point[];

const panning: Gesture = (share) => [{ x: 195 + 120 * Math.sin(share * 4 * Math.PI), y: 422 - 300 * wave(share) }];
const pinching: Gesture = (share) =>
  [-1, 1].map((side) => ({ x: 195, y: 422 + side * 300 * 0.1 ** (wave(share / 2) ** 2) }));
const wave = (share: number): number => Math.sin(share * 2 * Math.PI);

const trials = [
  { part: "whole", name: "seen whole for the first time, panning", viewport: null, gesture: panning },
  { part: "near", name: "from near, panning", viewport: viewAt(1), gesture: panning },
  { part: "far", name: "from afar, panning", viewport: viewAt(0.4), gesture: panning },
  { part: "pinch", name: "from near, zooming out to the map and back", viewport: viewAt(1), gesture: pinching },
] as const;

interface Contender {
  readonly page: Page;
  /** Answers the time that the opening took. */
  open(viewport: Viewport | null): Promise<number>;
}

const openApp = async (world: World): Promise<Contender> => {
  const person = await world.backend.auth.accounts.create();
  const cloud = await cloudOf(world, person);
  const { canvasId } = await addCloudCanvas(cloud, "Large", cards);
  await addCloudCanvas(cloud, "Small", manyCards(1));
  const phone = await world.openPhone(phoneKind, { screen: "phone" });
  const { page } = phone;
  await phone.signIn(person.email);
  await phone.workspace();
  const choose = (title: string): Promise<void> =>
    page.locator(".canvas-open", { hasText: title }).evaluate((entry: HTMLElement) => {
      window.dispatchEvent(new Event("opening"));
      entry.click();
    });
  return {
    page,
    open: async (viewport) => {
      await choose("Small");
      await page.getByText("1 card", { exact: true }).waitFor();
      const stored = [`mossferry.canvasViewport.${canvasId}`, JSON.stringify(viewport)] as const;
      await page.evaluate((item) => localStorage.setItem(...item), stored);
      const ms = await timeOpening(page, () => choose("Large"));
      await page.getByText(`${cards.length} cards`).waitFor();
      return ms;
    },
  };
};

const openBare = async (browser: Browser): Promise<Contender> => {
  const page = await openScriptPage(browser, new URL("canvas/bare-page.tsx", import.meta.url), screens.phone);
  const size = { width: 340, height: 200 };
  const boxes = cards.map(({ parent }, createdAt) => {
    return { id: `${createdAt}`, parentId: `${parent}`, createdAt, position: null, size };
  });
  const positions = [...placeNewCards(boxes, new Map()).values()];
  return {
    page,
    open: async (viewport) => {
      await page.evaluate(() => showBareCanvas([], null));
      const show = (view: { positions: typeof positions; viewport: Viewport | null }): void => {
        window.dispatchEvent(new Event("opening"));
        showBareCanvas(view.positions, view.viewport);
      };
      return await timeOpening(page, () => page.evaluate(show, { positions, viewport }));
    },
  };
};

/** A screen reports its fingers by the clock, whether or not the page has dealt with the last report. */
const perform = async (page: Page, gesture: Gesture): Promise<number> => {
  const fingers = await Fingers.on(page);
  const viewOf = () => page.locator(".react-flow__viewport").getAttribute("style");
  const before = await viewOf();
  const frames = await framesPerSecond(page, async () => {
    const steps = [fingers.down(...gesture(0)), fingers.moveTo(...gesture(0.02))];
    const started = performance.now();
    for (let share = 0.02; share < 0.95; share = 0.02 + (performance.now() - started) / gestureMs) {
      steps.push(fingers.moveTo(...gesture(share)));
      await wait(8);
    }
    await Promise.all(steps);
  });
  await fingers.up();
  // A click that follows a pinch at once would be taken for its ghost.
  await wait(lateClickMs);
  if ((await viewOf()) === before) throw new Error("The fingers did not move the canvas");
  return frames;
};

const compare = (ours: readonly number[], bare: readonly number[], unit: string): string =>
  `${median(ours).toFixed(0)} ${unit}, ${(median(ours) / median(bare)).toFixed(2)} times the bare ${median(bare).toFixed(0)}`;

const compareTrial = async ({ name, viewport, gesture }: (typeof trials)[number], app: Contender, bare: Contender) => {
  const [ours, theirs] = [
    { ...app, opening: [] as number[], frames: [] as number[] },
    { ...bare, opening: [] as number[], frames: [] as number[] },
  ] as const;
  for (let round = 0; round < rounds; round += 1) {
    for (const { page, open, opening, frames } of [ours, theirs]) {
      opening.push(await open(viewport));
      frames.push(await perform(page, gesture));
    }
  }
  console.log(`${name}: ${compare(ours.frames, theirs.frames, "frames a second")}`);
  console.log(`  opened in ${compare(ours.opening, theirs.opening, "ms")}`);
};

const watchIdle = async ({ page, open }: Contender): Promise<void> => {
  await open(viewAt(1));
  const { animations, changes } = await watchChanges(page, () => wait(idleMs));
  console.log(`idle for ${idleMs / 1_000} s: ${animations} animations, ${changes.length} changes of the page`);
  for (const change of changes) console.log(`  ${change}`);
};

const watchFirstTouch = async ({ page, open }: Contender): Promise<void> => {
  await open(viewAt(1));
  const fingers = await Fingers.on(page);
  const { cardsMounted } = await watchChanges(page, async () => {
    await fingers.down({ x: 195, y: 422 });
    await page.locator(".mobile-node-dragging").waitFor();
    await fingers.up();
  });
  const onPage = await page.locator(".react-flow__node").count();
  console.log(`the first touch on a card mounts ${cardsMounted} cards; ${onPage} are on the page`);
};

if (parts.some((part) => part !== "streaming")) {
  const [world, browser] = await Promise.all([openWorld(), launchBrowser()]);
  const [app, bare] = await Promise.all([openApp(world), openBare(browser)]);
  for (const { page } of [app, bare]) await slowDown(page);
  for (const trial of trials) if (parts.includes(trial.part)) await compareTrial(trial, app, bare);
  if (parts.includes("idle")) await watchIdle(app);
  if (parts.includes("touch")) await watchFirstTouch(app);
  await browser.close();
  await world.close();
}
// A long answer that grows in the open card.
if (parts.includes("streaming")) await import("./canvas/streaming-answer.ts");
