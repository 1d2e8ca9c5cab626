/*
 * Drives the canvas list and the accounts in it by what a person can see and press, against one
 * world that the tests share. userOf wraps a phone in such a person, and those of its helpers that
 * work inside the list open it first. One test takes two accounts through the same device and
 * looks after each change for traces of the other. The other test lets a sign-in and then the
 * backend fail, and recovers from both. Network faults are cleared after every test, so none
 * reaches the next.
 */
import type { Locator } from "playwright-core";
import { afterAll, afterEach, beforeAll, expect, test } from "vitest";
import { openWorld, type Phone, type World } from "./whole-app.ts";

let world: World;
beforeAll(async () => {
  world = await openWorld();
});
afterEach(() => world.network.faults.clear());
afterAll(() => world.close());

/** Somebody who has nothing but the screen. */
const userOf = ({ page }: Phone) => {
  const list = page.getByRole("complementary", { name: "Canvas list" });
  const press = (name: string, within: Locator = page.locator("body")) =>
    within.getByRole("button", { name, exact: true }).click();
  const canvas = (title: string) => list.getByRole("listitem").filter({ hasText: title });
  const showList = async () => {
    // The button is pressed only while the list is inert, so calling this with an open list
    // changes nothing.
    if (await list.evaluate((element: HTMLElement) => element.inert)) await press("Show canvas list");
  };
  return {
    list,
    press,
    canvas,
    showList,
    titles: () => list.locator(".canvas-name").allTextContents(),
    sees: (text: string) => page.getByText(text, { exact: true }).filter({ visible: true }).first().waitFor(),
    /** Presses a button of the app that leads to the browser, and there the one of this name. */
    throughBrowser: async (button: string, choice: string) => {
      // The wait for the popup has to begin before the press, or a tab that opens at once would be
      // missed.
      const [tab] = await Promise.all([page.waitForEvent("popup"), press(button)]);
      // The close is awaited from before the click as well, since the choice may shut the tab
      // before the click has returned.
      await Promise.all([tab.waitForEvent("close"), tab.getByRole("button", { name: choice }).click()]);
    },
    openAccounts: async (email: string) => {
      // Only a collapsed button matches. With the accounts already unfolded, this would wait until
      // the timeout.
      const button = list.getByRole("button", { name: email, expanded: false });
      await button.waitFor({ state: "attached" });
      await showList();
      await button.click();
    },
    startCanvas: async (message: string) => {
      await showList();
      await press("New canvas");
      await page.getByRole("textbox", { name: "Message" }).fill(message);
      await press("Send");
      // The list may be closed at this point, so the current card need only be attached, not
      // visible.
      await list.locator(".is-current").waitFor({ state: "attached" });
    },
    act: async (action: string, on: Locator) => {
      await showList();
      await on.hover();
      await press(action, on);
    },
  };
};

test.each([
  { screen: "phone", theme: "dark" },
  { screen: "wide", theme: "light" },
] as const)("two people keep their canvases apart on one $screen screen", async (device) => {
  const [mei, lin] = [await world.backend.auth.accounts.create(), await world.backend.auth.accounts.create()];
  // These 8_500_000 are the $8.50 that Lin's account shows further down, and which must not turn
  // up under Mei's. The 400_000 reserved are not counted in that figure.
  world.backend.models.budgets.set(lin.id, { usedMicro: 8_500_000, reservedMicro: 400_000 });
  const phone = await world.openPhone("android", device);
  const { page } = phone;
  const user = userOf(phone);
  const current = user.list.locator("[aria-current=page]");
  const rename = async (title: string) => {
    await user.act("Rename", current);
    await page.getByRole("dialog").getByRole("textbox").fill(title);
    await user.press("OK");
    await user.canvas(title).waitFor();
  };

  await user.sees("Sign in / Sign up");
  expect(await phone.accessibilityFaults()).toEqual([]);
  await user.throughBrowser("Sign in / Sign up", mei.email);
  await user.showList();
  await user.sees("No canvases yet");
  await user.sees("Used $0.00 / $10.00");

  // The first answer is held back until its canvas has been left.
  const answer = Promise.withResolvers<void>();
  world.network.faults.add({ match: { method: "POST", path: "/model-proxy/" }, before: () => answer.promise });
  await user.startCanvas("Why does the sea rise?");
  await rename("Tides");
  // Tides has to be left before its answer is let through: the card is expected to say
  // is-generating while the answer is held, and is-unread once it has come in with another canvas
  // open.
  await user.press("New canvas");
  await user.showList();
  // The whole class string is compared, so this also checks that Tides no longer carries
  // is-current.
  await expect.poll(() => user.canvas("Tides").getAttribute("class")).toBe("canvas-list-card is-generating");
  answer.resolve();
  await expect.poll(() => user.canvas("Tides").getAttribute("class")).toBe("canvas-list-card is-unread");
  await user.sees("<0.1%");

  await user.startCanvas("What grows on a balcony?");
  await rename("Herbs");
  expect(await user.titles()).toEqual(["Herbs", "Tides"]);
  expect(await phone.accessibilityFaults()).toEqual([]);
  await user.canvas("Tides").getByText("Tides").click();
  await user.sees("Why does the sea rise?");
  await user.act("Delete canvas", user.canvas("Tides"));
  await user.sees("Delete canvas “Tides” and all its conversations?");
  await user.press("OK");
  // Tides was the open canvas when it was deleted, so the one that is left must become current
  // without being pressed.
  await expect.poll(() => current.textContent()).toContain("Herbs");
  expect(await user.titles()).toEqual(["Herbs"]);

  await user.openAccounts(mei.email);
  await user.throughBrowser("Add account", lin.email);
  await user.openAccounts(lin.email);
  await user.sees("Used $8.50 / $10.00");
  // textContent includes what is hidden, so nothing of Mei's may linger even in a closed list. The
  // word "balcony" comes from the question, "Herbs" from the title.
  expect(await page.locator("body").textContent()).not.toMatch(/Herbs|balcony/);
  expect(await phone.accessibilityFaults()).toEqual([]);

  await user.press(mei.email);
  await user.openAccounts(mei.email);
  expect(await user.titles()).toEqual(["Herbs"]);
  expect(await page.locator("body").textContent()).not.toContain("$8.50");

  await user.press("Sign out of this account");
  await user.sees("Continue with another signed-in account");
  // While both accounts were signed in, Mei's address could still be pressed in the list. After
  // the sign-out it has to be gone along with her canvases.
  expect(await page.locator("body").textContent()).not.toMatch(new RegExp(`Herbs|balcony|${mei.email}`));
  await user.press(lin.email);
  await user.openAccounts(lin.email);
  await user.sees("No canvases yet");
  expect(await page.locator("body").textContent()).not.toContain(mei.email);
  expect(phone.printed.filter((line) => line.startsWith("Uncaught"))).toEqual([]);
  await page.close();
});

test("a sign-in that was turned down and a backend that fails are told, and both can be got over", async () => {
  const { email } = await world.backend.auth.accounts.create();
  const phone = await world.openPhone("ios", { screen: "phone", theme: "light" });
  const user = userOf(phone);
  // An empty status does not match the filter, so reading outcome waits until something has been
  // said.
  const outcome = phone.page.getByRole("dialog", { name: "Accounts" }).getByRole("status").filter({ hasText: /./ });
  await user.throughBrowser("Sign in / Sign up", "Not now");
  await phone.page.getByText("Sign-in was not completed").waitFor();
  await user.throughBrowser("Sign in / Sign up", email);
  await user.showList();
  await user.sees("Synced · just now");
  await user.sees("$10.00 available");

  const response = { status: 500, body: { message: "The ferry is aground" } };
  // Neither fault is given a number of times, so both are meant to last until faults.clear() is
  // called below.
  for (const path of ["/budget", "/rest/v1/"]) world.network.faults.add({ match: { path }, response });
  await user.press("Refresh allowance");
  await user.sees("Usage unavailable. Refresh to retry.");
  await user.openAccounts(email);
  const signOut = user.list.getByRole("button", { name: "Sign out of this account" });
  await signOut.hover();
  // Measured before the sync has anything to report, to be compared once the failure's text has
  // taken up its room.
  const place = await signOut.boundingBox();
  await user.press("Sync now");
  await expect.poll(() => outcome.textContent()).toContain("The ferry is aground");
  // Whoever tries again at once must not sign out by it.
  expect(await signOut.boundingBox()).toEqual(place);
  await phone.page.keyboard.press("Escape");
  await user.list.getByText("Sync error · View details").click();
  await user.list.getByText("The ferry is aground").waitFor();
  expect(await phone.accessibilityFaults()).toEqual([]);

  // The clearing in afterEach would come too late, because the recovery belongs to this same test.
  world.network.faults.clear();
  await user.press("Refresh allowance");
  await user.sees("$10.00 available");
  await user.openAccounts(email);
  // For a moment after a failure, the sync does not try again.
  await expect.poll(() => user.press("Sync now").then(() => outcome.textContent())).toBe("Sync complete");
  await user.sees("Synced · just now");
});
