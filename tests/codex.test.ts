/*
 * Runs one Codex conversation on a dark phone and again on a light wide screen. It mentions a
 * file, appends a thought to a running turn and stops that turn, and finally has a task refused by
 * the computer. The steps build on one another in a single conversation, so each waits for the
 * page to settle before the next.
 */
import { afterAll, beforeAll, expect, test } from "vitest";
import { projectPath } from "#emulators/computer/home/home-folder.ts";
import { openAgent, stopTurn } from "./open-agent.ts";
import { openWorld, type World } from "./whole-app.ts";

let world: World;
beforeAll(async () => {
  world = await openWorld();
});
// Had openWorld failed, world would be undefined, and closing it would add a second error.
afterAll(() => world?.close());

test.each([
  ["phone", "dark"],
  ["wide", "light"],
] as const)("Codex reads a file, hears a thought, and gives a refused task back: %s, %s", async (screen, theme) => {
  const { computer, phone, page, button, field: message, answer } = await openAgent(world, "Codex", { screen, theme });
  await message.click();
  await page.keyboard.type("Read @read");
  await page.getByRole("option", { name: "README.md" }).waitFor();
  expect(await phone.accessibilityFaults()).toEqual([]);
  await page.keyboard.press("Enter");
  await button("Send").click();
  await answer.getByText(`file: ${projectPath}/README.md`).waitFor();

  // The file's text can appear before the turn has ended, so the button is awaited as well.
  await button("Send").waitFor();
  await message.fill("!long 30000 100");
  await button("Send").click();
  await answer.getByText("The moon pulls the sea").nth(1).waitFor();
  await message.fill("Mind the wind");
  await button("Append to current turn").click();
  await page.locator(".composer-queue").getByText("appending to current turn").waitFor();
  await stopTurn(page, "Stop current execution and continue pending appends first");

  // Between the two turns the button says "Send" too.
  await answer.locator(".detail-question", { hasText: "Mind the wind" }).waitFor();
  await button("Send").waitFor();
  computer.misbehave({ refusal: "The disk is full" });
  await message.fill("Sweep the deck");
  await button("Send").click();
  await answer.getByText("The disk is full").waitFor();
  expect(await phone.accessibilityFaults()).toEqual([]);
  computer.behave();
  await button("Dismiss failed send").click();
  // Dismissing the failed send must put its text back into the field, so that nothing has to be
  // typed again.
  await expect.poll(() => message.inputValue()).toBe("Sweep the deck");
});
