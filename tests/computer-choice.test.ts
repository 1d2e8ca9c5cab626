/*
 * Follows one person from choosing a computer to choosing a folder on it. The computer starts out
 * disconnected, so its agent has to be connected before the folders can be browsed. The folder
 * dialog is opened twice: first to be left by the phone's back button, then to walk down to a
 * folder and take it.
 */
import { afterAll, beforeAll, expect, test } from "vitest";
import { homePath } from "#emulators/computer/home/home-folder.ts";
import { openWorld, type World } from "./whole-app.ts";

let world: World;
beforeAll(async () => {
  world = await openWorld();
});
afterAll(() => world?.close());

test("one picks a computer, connects its agent and walks to the folder for it", async () => {
  const person = await world.backend.auth.accounts.create();
  const computer = await world.openComputer(person, { name: "Study" });
  computer.misbehave({ isDisconnected: true });
  // On this computer a\b is one folder whose name holds a backslash. Code that took the backslash
  // for a separator would look for b inside a.
  await computer.home.write("a\\b/inside/note.txt", "Found");
  const phone = await world.openPhone("android", { screen: "phone" });
  await phone.signIn(person.email);
  const { page } = phone;
  const button = (name: string) => page.getByRole("button", { name, exact: true });

  await button("Agent").click();
  await page.getByRole("combobox", { name: "Execution computer" }).click();
  await page.getByRole("option", { name: "Study" }).click();
  await button("Connect Codex on the remote computer").click();

  const browser = page.getByRole("dialog", { name: "Choose working directory" });
  await button("Browse").click();
  await browser.getByRole("button", { name: "src" }).waitFor();
  await page.evaluate(() => window.emulatedPhone.pressBack());
  // Going back must close the dialog alone, since Browse is pressed again on the same page.
  await browser.waitFor({ state: "detached" });

  await button("Browse").click();
  for (const name of ["Home", "a\\b", "inside"]) await browser.getByRole("button", { name, exact: true }).click();
  await browser.getByText("No subfolders").waitFor();
  expect(await phone.accessibilityFaults()).toEqual([]);
  await button("Choose this folder").click();
  const folder = page.getByRole("combobox", { name: "Working directory on computer" });
  expect(await folder.textContent()).toBe(`${homePath}/a\\b/inside`);
});
