/*
 * Plays the guide through as a user would: once in full by touch and once by mouse, once with
 * failures on the way, and once as a replay by somebody who already has a canvas and a draft.
 * Newcomer turns what the coach asks for into taps or clicks, and its at() waits for the stage
 * that the page reports. The stages come in a fixed order, so each step has to wait for its stage
 * before it acts. All tests share one world, but each run has its own phone and account.
 */
import type { Locator, Page } from "playwright-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import { Fingers } from "./fingers.ts";
import { stretchTimers } from "./stretch-timers.ts";
import { type Device, openWorld, type Phone, type World } from "./whole-app.ts";

let world: World;
beforeAll(async () => {
  world = await openWorld();
});
afterAll(() => world?.close());

type Stage = string;

/** Someone who does what the coach says, with a thumb or with a mouse. */
class Newcomer {
  readonly phone: Phone;
  readonly page: Page;
  readonly byTouch: boolean;
  readonly coach: Locator;

  constructor(phone: Phone, screen: Device["screen"]) {
    this.phone = phone;
    this.page = phone.page;
    // The screen alone decides between thumb and mouse; the phone is opened as "android" in both
    // cases.
    this.byTouch = screen === "phone";
    this.coach = this.page.locator(".onboarding-coach");
  }

  static async arrive(screen: Device["screen"]): Promise<Newcomer> {
    const phone = await world.openPhone("android", { screen, guided: true });
    const { email } = await world.backend.auth.accounts.create();
    // The account has to exist in the backend before the phone can sign in with it.
    await phone.signIn(email);
    return new Newcomer(phone, screen);
  }

  at(stage: Stage): Promise<void> {
    return this.page.locator(`[data-guide-stage="${stage}"]`).waitFor();
  }

  async press(control: Locator): Promise<void> {
    if (this.byTouch) await control.tap();
    else await control.click();
  }

  pressCoach(button: string): Promise<void> {
    return this.press(this.coach.getByRole("button", { name: button, exact: true }));
  }

  send(): Promise<void> {
    return this.press(this.page.locator("[data-onboarding-send]"));
  }

  /** The list is locked from the first moment on, before the guide itself is there. */
  async isGuided(): Promise<boolean> {
    // This looks once and does not poll for a change, so call it when the page has settled. The
    // selector names two buttons, and Playwright throws if both are on the page together.
    return await this.page.locator(".mobile-menu-button, .canvas-sidebar-toggle").isDisabled();
  }

  card(question: string): Locator {
    return this.page.locator(".react-flow__node", { hasText: question });
  }

  async openList(): Promise<void> {
    const tab = this.page.getByRole("button", { name: "Show canvas list" });
    // A press on the locator would wait until nothing covers the button, so the press goes to the
    // middle of its box by coordinates. Without a box the test stops here.
    const { x, y, width, height } = (await tab.boundingBox()) ?? expect.unreachable();
    // The hand that shows the swipe lies over it.
    if (this.byTouch) await this.page.touchscreen.tap(x + width / 2, y + height / 2);
    else await this.page.mouse.click(x + width / 2, y + height / 2);
  }

  async swipe(row: Locator, way: number): Promise<void> {
    // A row takes no swipe before the last one is saved.
    await this.page.locator(".activity-guide").getByText("Waiting for your action").waitFor();
    // The trace of the last swipe has to be gone before the row is measured, or the box could be
    // that of a row still in motion.
    await this.page.locator("[data-inbox-swipe-action]").waitFor({ state: "detached" });
    const { x, y, width } = (await row.boundingBox()) ?? expect.unreachable();
    // The start is chosen so that the middle of the way is the middle of the row. In a row 360
    // wide, a way of 200 runs from 80 to 280, and one of -200 from 280 to 80, so both stay inside
    // it.
    const from = { x: x + (width - way) / 2, y: y + 30 };
    if (this.byTouch) {
      const fingers = await Fingers.on(this.page);
      await fingers.slide(from, { x: way, y: 0 });
      await fingers.up();
    } else {
      await this.page.mouse.move(from.x, from.y);
      await this.page.mouse.down();
      // The steps make the mouse pass through places in between, as a real drag does, rather than
      // jump to the end.
      await this.page.mouse.move(from.x + way, from.y, { steps: 8 });
      await this.page.mouse.up();
    }
  }
}

/**
 * Beginnings of the three questions, long enough to tell their cards apart. Nobody types them in
 * these tests: the guide puts them into the composer, and send() only presses the button.
 */
const [overview, how, uses] = [
  "Explain what an AI agent is",
  "How does an AI agent complete",
  "What can AI agents help",
];

test.each(["phone", "wide"] as const)("%s: the guide leads from the first question to the settings", async (screen) => {
  const newcomer = await Newcomer.arrive(screen);
  const { page, phone, coach } = newcomer;
  await newcomer.at("compose");
  expect(await phone.accessibilityFaults()).toEqual([]);
  await newcomer.send();

  await newcomer.at("close-detail");
  await newcomer.press(page.locator("[data-onboarding-close-detail]"));
  await newcomer.at("read");
  await newcomer.press(newcomer.card(overview));
  await newcomer.at("followup");
  await newcomer.send();
  await newcomer.at("select");
  // Choosing the first card again makes the next question its second child. Without this step it
  // would hang below the answer to the follow-up.
  await newcomer.press(newcomer.card(overview));
  await newcomer.at("branch");
  await newcomer.send();
  await newcomer.at("finish");
  const [canvas] = await phone.workspace();
  const first = canvas?.cards.find(({ parentId }) => parentId === null);
  // The order counts as well: the follow-up has to come before the branch. If no first card is
  // found, the list is empty and the comparison fails.
  expect(canvas?.cards.filter(({ parentId }) => parentId === first?.id).map(({ userMessage }) => userMessage)).toEqual([
    expect.stringContaining(how ?? ""),
    expect.stringContaining(uses ?? ""),
  ]);

  await newcomer.pressCoach("Next");
  await newcomer.at("canvas-list");
  await newcomer.openList();
  await newcomer.pressCoach("Next");

  await newcomer.at("activity-box");
  // Closing the list in the middle of this stage has to bring the coach back to asking for it, and
  // opening it again has to lead on.
  await newcomer.press(page.getByRole("button", { name: "Hide canvas list" }));
  await coach.getByRole("heading", { name: "Open your canvas list" }).waitFor();
  await newcomer.openList();
  await newcomer.press(page.locator('[data-onboarding-activity=""]'));
  const row = page.locator("[data-activity-guide-target] [data-inbox-row]");
  // The index is the phase: phases 0 and 1 swipe right by 200, phase 2 swipes left. Phase 3 has no
  // swipe and ends with the button below.
  for (const [phase, way] of [200, 200, -200].entries()) {
    await page.locator(`[data-activity-guide-phase="${phase}"]`).waitFor();
    await newcomer.swipe(row, way);
  }
  await page.locator('[data-activity-guide-phase="3"]').waitFor();
  expect(await phone.accessibilityFaults()).toEqual([]);
  await newcomer.press(page.getByRole("button", { name: "Continue tour" }));

  await newcomer.at("search-box");
  await newcomer.press(page.locator('[data-onboarding-search=""]'));
  const search = page.getByRole("dialog", { name: "Search canvases" });
  // The tour by touch has one stage more, the local search that follows, hence 11 steps instead of
  // 10.
  await search.getByText(newcomer.byTouch ? "8/11" : "8/10").waitFor();
  await newcomer.press(search.getByRole("button", { name: "Next" }));
  if (newcomer.byTouch) {
    await newcomer.at("local-search");
    await newcomer.pressCoach("Next");
  }

  await newcomer.at("tools");
  // The tools need not all be there when the stage begins, so their number is polled.
  await expect.poll(() => page.locator("[data-guide-tool]").count()).toBe(6);
  await newcomer.pressCoach("Next");
  await page.locator(".settings-panel [data-onboarding-advanced]").waitFor();
  await newcomer.pressCoach("Start your journey");
  await coach.waitFor({ state: "detached" });
  await page.locator(".settings-panel").waitFor({ state: "detached" });
  // The restart shows that the end of the tour has been saved and does not just hold for the page
  // that was open.
  await phone.restart();
  expect(await newcomer.isGuided()).toBe(false);
  expect(phone.printed.filter((line) => line.startsWith("Uncaught"))).toEqual([]);
});

test("whatever goes wrong on the way, there is a way on", async () => {
  const newcomer = await Newcomer.arrive("phone");
  const { page, phone, coach } = newcomer;
  const failedAnswer = async (): Promise<void> => {
    // Whichever model the guide has chosen: the cheapest depends on the catalogues that are there by then.
    world.network.faults.add({ match: { method: "POST", path: "/model-proxy/" }, response: { status: 400 } });
    await newcomer.send();
    await coach.getByText("The answer did not finish").waitFor();
    world.network.faults.clear();
  };

  await newcomer.at("compose");
  await failedAnswer();
  await newcomer.pressCoach("Restart in new canvas");
  await newcomer.at("compose");
  await newcomer.send();
  await newcomer.at("close-detail");
  await newcomer.press(page.locator("[data-onboarding-close-detail]"));
  await newcomer.at("read");
  // This has to come before the deletion, because Undo is pressed only after the coach has been
  // seen to pause.
  await stretchTimers(page, 20_000);
  await newcomer.press(newcomer.card(overview).getByRole("button", { name: "Delete this card" }));
  await coach.getByText("Your guide is paused").waitFor();
  await newcomer.press(page.locator(".status-stack").getByRole("button", { name: "Undo" }));
  // After the undo the coach is back at the unread answer, so the guide goes on where it was
  // paused.
  await coach.getByText("Purple means a new, unread answer").waitFor();
  await newcomer.press(newcomer.card(overview));
  await newcomer.at("followup");

  // Neither Back nor Escape takes away what the coach speaks of.
  await page.evaluate(() => window.emulatedPhone.pressBack());
  await page.keyboard.press("Escape");
  await failedAnswer();
  // The follow-up has failed, yet the guide moves on to the next stage. Pressing the first card
  // there leads back to the follow-up, since that still lacks its answer.
  await newcomer.pressCoach("Show canvas");
  await newcomer.at("select");
  await newcomer.press(newcomer.card(overview));
  await newcomer.at("followup");
  // The question need not be typed again.
  await newcomer.send();
  await newcomer.at("select");

  // A tour broken off by a restart begins again at its first stage. Only End tour keeps it from
  // coming back, which the second restart shows.
  await phone.restart();
  await newcomer.at("compose");
  await newcomer.pressCoach("End tour");
  await phone.restart();
  expect(await newcomer.isGuided()).toBe(false);
});

test("who replays the guide finds everything as it was left", async () => {
  const phone = await world.openPhone();
  const { page } = phone;
  const { email } = await world.backend.auth.accounts.create();
  await phone.signIn(email);
  const field = page.locator(".composer-shell textarea");
  await field.fill("Why do tides rise?");
  await page.getByRole("button", { name: "Send", exact: true }).click();
  // Wait until the new card is the one to branch from. A draft written earlier could be caught up
  // in the change from the first question to its answer.
  await page.getByText(/^Branching from/).waitFor();
  await field.fill("And at night?");
  const settings = page.getByRole("button", { name: /^Settings/ });
  await page.getByRole("button", { name: "Show canvas list" }).click();
  await settings.click();
  await page.getByRole("button", { name: "Replay guide" }).click();

  const coach = page.locator(".onboarding-coach");
  await coach.getByText("1/10").waitFor();
  // The guide takes over the very field that holds the draft, so the draft has to be kept
  // elsewhere until the tour ends.
  await expect.poll(() => field.inputValue()).toMatch(/^Explain what an AI agent is/);
  await coach.getByRole("button", { name: "End tour" }).click();
  await expect.poll(() => field.inputValue()).toBe("And at night?");
  // Besides the draft, the open card and the canvas list have to be back. The settings button
  // stands for the list, which was opened to reach it.
  await page.locator("[data-detail-node-id][aria-current=true]", { hasText: "Why do tides rise?" }).waitFor();
  await settings.waitFor();
});
