/*
 * Checks the frame around the canvas: which panels, dialogs and notices are open, what closes
 * them, and where touches and the keyboard's focus go, on phones, tablets and wide windows.
 * `openWorkspace` gives each test an account of its own with one canvas of two cards, made through
 * `api` and then shown by a restart. The tests act through taps, swipes, keys and the emulated
 * back button, and after a step usually wait with `expectOpen` until the panels rest in the
 * expected state. `coveredControls` and `noteLooks` run inside the page, so they can use nothing
 * from this scope.
 */
import type { Page } from "playwright-core";
import { afterAll, beforeAll, expect, onTestFinished, test } from "vitest";
import { openAiProviderId } from "#engine/models/built-in/provider-table.ts";
import { Fingers } from "./fingers.ts";
import { stretchTimers } from "./stretch-timers.ts";
import { type Device, openWorld, type Phone, type World } from "./whole-app.ts";

let world: World;
beforeAll(async () => {
  world = await openWorld();
});
afterAll(() => world.close());

/** Writes a canvas of two cards for whoever is on screen, past the interface. */
const writeCanvas = async (phone: Phone, title: string): Promise<void> => {
  const { id: canvasId } = await phone.page.evaluate(() => api.canvas.create("New"));
  // Only a name given by hand is not replaced by the model's.
  await phone.page.evaluate((canvas) => api.canvas.rename(canvas.canvasId, canvas.title), { canvasId, title });
  const message = { canvasId, providerId: openAiProviderId, model: "gpt-6-luna" };
  // The title goes into both messages so that a card can be found by its words. The second card
  // hangs under the first, so deleting the first takes both.
  const { card } = await phone.ask({ ...message, parentId: null, content: `Repeat after me: ${title} first` });
  await phone.ask({ ...message, parentId: card.id, content: `Repeat after me: ${title} second` });
};

const openWorkspace = async (kind: "android" | "ios", device: Device) => {
  const person = await world.backend.auth.accounts.create();
  const phone = await world.openPhone(kind, device);
  await phone.signIn(person.email);
  await writeCanvas(phone, "Tides");
  // The canvas was written behind the interface, so the app starts anew and the first card is
  // awaited before a test begins.
  await phone.restart();
  const { page } = phone;
  await card(page, "first").waitFor();
  return { phone, page, person };
};

const card = (page: Page, words: string) => page.locator(".turn-node", { hasText: words });
/**
 * Exact, because "Close" would otherwise match "Close canvas list" as well.
 */
const button = (page: Page, name: string) => page.getByRole("button", { name, exact: true });

/** What is on screen besides the canvas, once it has come to rest. */
const expectOpen = (page: Page, ...names: readonly string[]) =>
  expect
    .poll(() =>
      page.evaluate(() => {
        // The order here is the order in which `expectOpen` needs its names: a list under a dialog
        // is "list", "dialog".
        const parts = {
          list: ".sidebar-shell",
          detail: ".node-detail",
          settings: ".settings-panel",
          dialog: ".app-dialog",
        };
        return Object.entries(parts).flatMap(([name, selector]) => {
          const element = document.querySelector(selector);
          // Matches no expected name, so the poll goes on until the animation is over.
          if (element?.getAnimations().length) return `${name} moves`;
          // A list that has slid out to the left may stay in the document. Its right edge is then
          // at 0 or less, and it counts as closed.
          return element && element.getBoundingClientRect().right > 0 ? name : [];
        });
      }),
    )
    .toEqual(names);

const pressBack = (page: Page) => page.evaluate(() => window.emulatedPhone.pressBack());
/**
 * No sign-in is waiting for this state, so the app answers with an error message. The tests use it
 * as a notice that stays until it is dismissed.
 */
const openStaleLink = (page: Page) =>
  page.evaluate(() => window.emulatedPhone.openLink("mossferry://auth/callback?state=stale&code=stale"));
const timesLeft = (page: Page) => page.evaluate(() => window.emulatedPhone.calls("App", "minimizeApp").length);

/**
 * Takes the start and the distance. From [10, 200] by [120, 10] the finger goes to (70, 205) at
 * once, then in four even steps to (130, 210).
 */
const swipe = async (page: Page, [x, y]: readonly [number, number], [dx, dy]: readonly [number, number]) => {
  const fingers = await Fingers.on(page);
  await fingers.slide({ x, y }, { x: dx, y: dy });
  await fingers.up();
};

test("on a phone the back button closes one thing at a time, from the top, and only then leaves", async () => {
  const { phone, page } = await openWorkspace("android", { screen: "phone" });
  await expectOpen(page);
  // The words stand in the question as well as in the answer, so the last match is taken.
  await card(page, "first").getByText("Tides first").last().tap();
  await expectOpen(page, "detail");

  // Starts at the edge but goes mostly down, 10 across and 160 along, so it must count as
  // scrolling and not bring in the list.
  await swipe(page, [10, 200], [10, 160]);
  await expectOpen(page, "detail");
  await swipe(page, [10, 200], [120, 10]);
  await expectOpen(page, "list", "detail");
  await button(page, "Delete canvas").tap();
  await expectOpen(page, "list", "detail", "dialog");
  expect(await phone.accessibilityFaults()).toEqual([]);

  // What remains after each press: first the dialog goes, then the list, then the detail panel.
  for (const left of [["list", "detail"], ["detail"], []]) {
    await pressBack(page);
    await expectOpen(page, ...left);
  }
  expect(await phone.accessibilityFaults()).toEqual([]);

  // The list is asked for while the panel is still on its way out.
  await card(page, "first").getByText("Tides first").last().tap();
  await expectOpen(page, "detail");
  // Both clicks happen in one call, with no wait between them in which the panel could finish
  // closing.
  await button(page, "Show canvas list").evaluate((tab: HTMLElement) => {
    document.querySelector<HTMLElement>('.node-detail [aria-label="Close"]')?.click();
    tab.click();
  });
  await expectOpen(page, "list");
  // The button lies behind the list, so the tap goes near its right edge, where the list does not
  // reach.
  await button(page, "Close canvas list").tap({ position: { x: 370, y: 100 } });
  await expectOpen(page);
  await button(page, "Show canvas list").tap();
  await button(page, "Settings (models / API keys)").tap();
  await expectOpen(page, "settings");
  // Settings were opened from the list, but going back leads to the canvas and not to the list.
  await pressBack(page);
  await expectOpen(page);

  // None of the presses so far may have left the app, as each had something to close. The next one
  // has nothing.
  expect(await timesLeft(page)).toBe(0);
  await pressBack(page);
  await expect.poll(() => timesLeft(page)).toBe(1);
  // Going back from the question about deletion must not have deleted the canvas.
  expect(await phone.workspace()).toMatchObject([{ title: "Tides" }]);
});

test("on a tablet the list follows swipes, and makes way where there is room for one panel only", async () => {
  const { page } = await openWorkspace("android", { screen: "phone" });
  await page.setViewportSize({ width: 800, height: 1100 });
  await expectOpen(page, "list");
  await swipe(page, [180, 500], [-120, 10]);
  await expectOpen(page);
  await swipe(page, [10, 300], [80, 0]);
  await expectOpen(page, "list");
  await button(page, "Hide canvas list").tap();
  await expectOpen(page);
  // The tab now lies under the strip for swipes.
  await page.touchscreen.tap(8, 550);
  await expectOpen(page, "list");

  await card(page, "first").getByText("Tides first").last().tap();
  await expectOpen(page, "detail");
  // The list made way for the detail panel, and does not come back when that closes.
  await pressBack(page);
  await expectOpen(page);
});

test("on an iPad on its side, the list hears a finger that rests on it as well as one that sends it away", async () => {
  const { phone, page, person } = await openWorkspace("ios", { screen: "phone" });
  const other = await world.backend.auth.accounts.create();
  // With a second account active, the first one becomes an entry in the account menu that a finger
  // can rest on.
  await phone.signIn(other.email, "add-account");
  // Takes effect when a page loads, so it must be set before the restart.
  await page.addInitScript(() =>
    Object.defineProperty(navigator, "userAgent", { value: `${navigator.userAgent} iPad` }),
  );
  await page.setViewportSize({ width: 1180, height: 820 });
  await phone.restart();
  await expectOpen(page, "list");
  await page.locator(".account-button").tap();
  const box = await page.getByRole("button", { name: person.email }).boundingBox();
  const fingers = await Fingers.on(page);
  // The finger stays down until the menu for removing the account appears, which makes this a long
  // press.
  await fingers.down({ x: (box?.x ?? 0) + 60, y: (box?.y ?? 0) + 20 });
  await page.getByRole("menuitem", { name: "Remove account" }).waitFor();
  await fingers.up();
  // Lifting the finger after a long press must not also count as a tap, which would switch to the
  // other account.
  expect(await page.locator(".account-button").textContent()).toContain(other.email);

  await swipe(page, [180, 400], [-120, 10]);
  await expectOpen(page);
  await swipe(page, [10, 300], [80, 0]);
  await expectOpen(page, "list");
});

test("in a wide window the panels are remembered, and keys answer the dialogs", async () => {
  const { phone, page } = await openWorkspace("ios", { screen: "wide", theme: "light" });
  await card(page, "second").click();
  await expectOpen(page, "list", "detail");

  await page.locator(".canvas-list-card").hover();
  // The second click must not disturb the field that the first one opened: the whole name stays
  // selected, so typing replaces it.
  await button(page, "Rename").dblclick();
  await expect.poll(() => page.evaluate(() => getSelection()?.toString())).toBe("Tides");
  await page.keyboard.type("Currents\n");
  await page.locator(".canvas-list-card", { hasText: "Currents" }).waitFor();
  // After the new name is confirmed, focus is still in that row, so one Tab leads to the button
  // for deletion.
  await page.keyboard.press("Tab");
  await page.keyboard.press("Enter");
  // A click inside the dialog must leave it open; the click beside it further down closes it, and
  // nothing under it.
  await page.getByRole("dialog", { name: "Delete canvas “Currents” and all its conversations?" }).click();
  await expectOpen(page, "list", "detail", "dialog");
  await page.mouse.click(600, 800);
  await expectOpen(page, "list", "detail");

  // The two restarts check opposite states, the list closed with the detail panel open and then
  // the reverse, so defaults alone cannot pass both.
  await button(page, "Hide canvas list").click();
  await phone.restart();
  await expectOpen(page, "detail");
  await button(page, "Show canvas list").click();
  await button(page, "Close").click();
  await expectOpen(page, "list");
  await phone.restart();
  await card(page, "first").waitFor();
  await expectOpen(page, "list");
});

test("deletions can be called off in the status stack, and failures stand there until dismissed", async () => {
  const { phone, page } = await openWorkspace("android", { screen: "wide" });
  await stretchTimers(page, 20_000);
  const rows = page.locator(".status-stack > div");
  const remove = async (words: string): Promise<void> => {
    await card(page, words).hover();
    await card(page, words).getByRole("button", { name: "Delete this card" }).click();
  };

  await remove("first");
  // The text of a row runs straight into the label of its button, hence "secondsUndo".
  await expect.poll(() => rows.allTextContents()).toEqual(["2 cards pending deletion · Undo within 30 secondsUndo"]);
  await rows.getByRole("button", { name: "Undo" }).click();
  await remove("second");
  await expect.poll(() => rows.allTextContents()).toEqual(["1 card pending deletion · Undo within 30 secondsUndo"]);

  await openStaleLink(page);
  // `and` asks that the row itself is the alert, not something inside it.
  await rows.and(page.getByRole("alert")).getByText("This sign-in request has expired.").waitFor();
  expect(await phone.accessibilityFaults()).toEqual([]);
  // Dismissing the failure must leave the row of the pending deletion, whose Undo is pressed next.
  await button(page, "Dismiss message").click();
  await rows.getByRole("button", { name: "Undo" }).click();
  await card(page, "second").waitFor();
  await expect.poll(() => rows.count()).toBe(0);

  // Who works by keys goes on at the work, also when the canvas goes with its first card.
  const focused = () => page.evaluate(() => document.activeElement?.className);
  await page.keyboard.press("Tab");
  // Both cards go, and the canvas with them, so the button that had the focus vanishes. The focus
  // must land on the canvas area instead of getting lost.
  await card(page, "first").getByRole("button", { name: "Delete this card" }).press("Enter");
  await expect.poll(focused).toBe("canvas-main");
  // This button vanishes too once it is pressed, and the focus must again find its way back.
  await rows.getByRole("button", { name: "Undo" }).press("Enter");
  await card(page, "first").waitFor();
  await expect.poll(focused).toBe("canvas-main");
});

/** Runs in the page. Names the controls that lie under a notice. */
const coveredControls = (controls: string): (string | null)[] =>
  [...document.querySelectorAll(controls)].flatMap((control) => {
    const { left, top, width, height } = control.getBoundingClientRect();
    // Asks what lies on top at the middle of the control. Where the middle is off screen there is
    // no element, and the control counts as free.
    const covering = document.elementFromPoint(left + width / 2, top + height / 2);
    const notice = covering?.closest(".status-stack > div, .notice-stack");
    // Buttons of the notice itself are left out. A covered control without a label gives null,
    // which still stands in the result and fails a comparison with an empty list.
    return notice && !notice.contains(control) ? control.getAttribute("aria-label") : [];
  });

test("on a phone, notices float over the text, move nothing, and leave the rows of buttons free", async () => {
  const { phone, page } = await openWorkspace("android", { screen: "phone" });
  await stretchTimers(page, 5_000);
  const rows = ".canvas-status-panel, .node-detail-header, .sidebar-title, .panel-head";
  const covered = () => page.evaluate(coveredControls, `:is(${rows}) button, .sidebar-entry`);
  // Puts a pending deletion into the status stack, so that its row is there along with the notices
  // that come later.
  await card(page, "second").getByRole("button", { name: "Delete this card" }).tap();
  await card(page, "first").getByText("Tides first").last().tap();
  await expectOpen(page, "detail");
  const text = page.locator(".node-detail-scroll");
  // Measured before the notices arrive; the same box afterwards shows that they pushed nothing
  // aside.
  const before = await text.boundingBox();
  for (const title of ["Herbs", "Birds", "Boats"]) await writeCanvas(phone, title);
  await page.locator(".notice").nth(2).waitFor();
  expect(await text.boundingBox()).toEqual(before);
  // The notices together may take a quarter of the screen's height at most, here 211 pixels.
  expect((await page.locator(".notice-stack").boundingBox())?.height).toBeLessThanOrEqual(844 / 4);
  expect(await covered()).toEqual([]);
  await button(page, "Close").tap();
  await expectOpen(page);
  expect(await covered()).toEqual([]);

  await button(page, "Show canvas list").tap();
  await expectOpen(page, "list");
  expect(await covered()).toEqual([]);
  await button(page, "Settings (models / API keys)").tap();
  await expectOpen(page, "settings");
  expect(await covered()).toEqual([]);
});

test("on a small phone neither the tab of the list nor a banner takes a press meant for what lies there", async () => {
  const { page } = await openWorkspace("android", { screen: "phone" });
  await page.setViewportSize({ width: 320, height: 568 });
  await card(page, "first").getByText("Tides first").last().tap();
  await expectOpen(page, "detail");
  const ring = () => page.evaluate(() => getComputedStyle(document.activeElement ?? document.body).outlineStyle);
  // Opening by touch moves the focus into the text without drawing a ring; the ring appears once
  // Tab is used.
  await expect.poll(() => page.evaluate(() => document.activeElement?.className)).toBe("node-detail-scroll");
  expect(await ring()).toBe("none");
  await page.keyboard.press("Tab");
  expect(await ring()).toBe("solid");
  // Looks at the left edge at half the height, 568 / 2 = 284. The whole pile of elements is read,
  // so the tab may not even lie underneath.
  const pressed = () => page.evaluate(() => document.elementsFromPoint(36, 284).map(({ className }) => className));
  expect(await pressed()).not.toContain("mobile-menu-button");
  await button(page, "Close").tap();
  await expectOpen(page);
  // Opened by touch again after Tab was used, so the ring must be gone once more.
  await card(page, "first").getByText("Tides first").last().tap();
  await expectOpen(page, "detail");
  expect(await ring()).toBe("none");
  await pressBack(page);

  // The message stays up through the list, the settings and the dialog, and may cover no control
  // in them.
  await openStaleLink(page);
  await button(page, "Dismiss message").waitFor();
  await button(page, "Show canvas list").tap();
  await expectOpen(page, "list");
  expect(await page.evaluate(coveredControls, ".sidebar-shell button")).toEqual([]);
  await button(page, "Settings (models / API keys)").tap();
  await expectOpen(page, "settings");
  expect(await page.evaluate(coveredControls, ".settings-panel :is(button, select)")).toEqual([]);
  await button(page, "+ Add").tap();
  await page.getByRole("dialog", { name: "Add provider" }).waitFor();
  expect(await page.evaluate(coveredControls, ".provider-editor :is(button, select, label)")).toEqual([]);
  // Closes the dialog for the provider. The later press, after the message is dismissed, closes
  // the settings.
  await pressBack(page);
  await button(page, "Dismiss message").tap();
  await pressBack(page);

  await button(page, "Show canvas list").tap();
  await button(page, "New canvas").tap();
  // Aims at the left end of the button, near the tab of the list. Had the tab taken the tap, the
  // list would be open.
  await button(page, "Web search").tap({ position: { x: 10, y: 22 } });
  await expectOpen(page);
});

test("in a wide window a reply from elsewhere lies over no control of a dialog, and a search leads the keys to its card", async () => {
  const { phone, page } = await openWorkspace("ios", { screen: "wide" });
  await stretchTimers(page, 5_000);
  await page.keyboard.press("Control+F");
  const search = page.getByRole("dialog", { name: "Search canvases and conversations" });
  await search.waitFor();
  // Written while the search is open, so the replies belong to a canvas that is not on screen and
  // are told in notices.
  await writeCanvas(phone, "Herbs");
  await page.locator(".notice").first().waitFor();
  expect(await page.evaluate(coveredControls, "button, input")).toEqual([]);

  // Typed without a click first, so the search field must have kept the focus while the notices
  // came.
  await page.keyboard.type("Tides second");
  await search.getByRole("button", { name: /Conversation/ }).press("Enter");
  await search.waitFor({ state: "detached" });
  await expect.poll(() => page.evaluate(() => document.activeElement?.getAttribute("aria-label"))).toBe("Conversation");
});

/** Runs in the page. Notes every look that the page takes on, one line for each. */
const noteLooks = (): string[] => {
  const looks: string[] = [];
  const note = (): void => {
    const { lang, dataset } = document.documentElement;
    const screen = document.querySelector("#root > *");
    // Looks for the canvas names of both accounts, so that a leftover of the one before shows up
    // in the line.
    const names = ["Tides", "Harbour"].filter((name) => screen?.textContent?.includes(name));
    // The app's own shell is noted as language, theme and names, such as "en dark Tides"; any
    // other screen by its first class.
    const shown = screen?.matches(".app-shell") ? [lang, dataset.theme, ...names].join(" ") : screen?.classList[0];
    // Many changes leave the look as it was, so a line is added when it differs from the last one.
    if (shown && shown !== looks.at(-1)) looks.push(shown);
  };
  new MutationObserver(note).observe(document, { subtree: true, childList: true, attributes: true });
  // The observer goes on adding to this array, so a handle to it shows later looks as well.
  return looks;
};

test("an account comes on screen whole, in its own theme and language, with nothing of the one before", async () => {
  const { phone, page, person } = await openWorkspace("android", { screen: "wide" });
  const other = await world.backend.auth.accounts.create();
  await phone.signIn(other.email, "add-account");
  await writeCanvas(phone, "Harbour");
  await page.evaluate(() => api.settings.set({ theme: "light", language: "zh-CN" }));
  await page.evaluate((id) => api.auth.switchAccount(id), person.id);
  // Leaves a deletion pending, a name being edited and a message open. None of these may follow to
  // the other account.
  await card(page, "Tides second").hover();
  await card(page, "Tides second").getByRole("button", { name: "Delete this card" }).click();
  await page.locator(".canvas-list-card").hover();
  await button(page, "Rename").click();
  await openStaleLink(page);
  await button(page, "Dismiss message").waitFor();

  const looks = await page.evaluateHandle(noteLooks);
  await page.evaluate((id) => api.auth.switchAccount(id), other.id);
  await card(page, "Harbour first").waitFor();
  await expectOpen(page, "list");
  expect(await page.locator(".status-stack > *").count()).toBe(0);
  // The complete look must come straight after the start screen. A passing "en dark Harbour" would
  // push that screen out of the last two.
  expect((await looks.jsonValue()).slice(-2)).toEqual(["mobile-bootstrap", "zh-CN light Harbour"]);

  await page.locator(".account-button").click();
  // The label is in Chinese because this account has its language set to zh-CN.
  await button(page, "退出当前账号").click();
  await page.getByRole("button", { name: person.email }).click();
  await card(page, "Tides second").waitFor();
  expect((await looks.jsonValue()).slice(-2)).toEqual(["mobile-bootstrap", "en dark Tides"]);
  expect(phone.printed.filter((line) => /Uncaught|rendering failed/.test(line))).toEqual([]);
});

test("a start without a network waits at the door, says why, and goes in by itself", async () => {
  const { phone, page } = await openWorkspace("android", { screen: "phone" });
  // An empty match fits every request, so nothing gets through to the network.
  world.network.faults.add({ match: {}, drop: "before" });
  // Clears the faults even when the test fails halfway, as the world is shared with the other
  // tests.
  onTestFinished(() => world.network.faults.clear());
  await phone.restart();
  await page.getByText("Unable to verify this version.").waitFor();
  // Nothing is pressed after this, so the card can appear only if the app tries again by itself.
  world.network.faults.clear();
  await card(page, "first").waitFor();
});
