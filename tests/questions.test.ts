/*
 * Checks that an agent's questions can open in a dialog while somebody is typing without taking
 * the keys from the field, and that the answers reach the turn. The single test opens a computer
 * for the same person, chooses it for the agent, sends `!ask`, and types until the dialog shows.
 * It then answers in a window shortened as by a soft keyboard.
 */
import { afterAll, beforeAll, expect, test } from "vitest";
import { openWorld, type World } from "./whole-app.ts";

let world: World;
beforeAll(async () => {
  world = await openWorld();
});
// `world` is still undefined if opening it failed, hence the `?.`.
afterAll(() => world?.close());

test("an agent asks while one writes, and works on with the answers", async () => {
  const person = await world.backend.auth.accounts.create();
  await world.openComputer(person, { name: "Study" });
  const phone = await world.openPhone("android", { screen: "phone" });
  await phone.signIn(person.email);
  const { page } = phone;
  await page.getByRole("button", { name: "Agent", exact: true }).click();
  await page.getByRole("combobox", { name: "Execution computer" }).click();
  await page.getByRole("option", { name: "Study" }).click();
  const message = page.locator(".composer-shell textarea");
  await message.fill("!ask");
  await page.locator(".composer-send").click();

  const dialog = page.getByRole("dialog", { name: "Codex · Waiting for your answer" });
  await page.locator(".node-detail .composer-shell textarea").click();
  // Typing goes on until the dialog is visible, so it opens between two keys. The `z` afterwards
  // must still land in the field: "aaaz" matches, "aaa" does not.
  do await page.keyboard.type("a");
  while (!(await dialog.isVisible()));
  await page.keyboard.type("z");
  expect(await message.inputValue()).toMatch(/^a+z$/);
  expect(await phone.accessibilityFaults()).toEqual([]);

  await dialog.getByLabel("North harbour").check();
  await dialog.getByLabel("Sunday").check();
  const name = dialog.getByLabel(/^Your answer/).last();
  await name.fill("Heron");
  // The soft keyboard takes the lower half of the screen.
  await page.setViewportSize({ width: 390, height: 420 });
  const bottomOf = async (part: typeof dialog) => {
    const { y = 0, height = 0 } = (await part.boundingBox()) ?? {};
    return y + height;
  };
  await expect.poll(() => bottomOf(dialog)).toBeLessThan(420);
  // The last field has to end above the dialog's own lower edge, or the keyboard would leave it
  // cut off.
  expect(await bottomOf(name)).toBeLessThan(await bottomOf(dialog));

  await dialog.getByRole("button", { name: "Answer and continue" }).click();
  await dialog.waitFor({ state: "detached" });
  const turn = page.locator(".detail-turn");
  await turn.getByText("Harbour: North harbour").waitFor();
  expect(await turn.locator(".clarifications").textContent()).toContain("Answer: Heron");
});
