/*
 * Takes a Claude Code conversation through an interruption. While a long answer is streaming, a
 * second message is queued, the turn is stopped, and sending is resumed by hand, after which the
 * queued message gets its own answer.
 */
import { afterAll, beforeAll, expect, test } from "vitest";
import { openAgent, stopTurn } from "./open-agent.ts";
import { openWorld, type World } from "./whole-app.ts";

let world: World;
beforeAll(async () => {
  world = await openWorld();
});
afterAll(() => world?.close());

test("Claude Code works on a computer, hears what is said meanwhile, and goes on after a stop", async () => {
  const { phone, page, button, field: message, answer } = await openAgent(world, "Claude Code");
  await message.fill("!long 30000 100");
  expect(await phone.accessibilityFaults()).toEqual([]);
  await button("Send").click();
  // A second match shows that the long answer is under way, so the next message meets a running
  // turn.
  await answer.getByText("The moon pulls the sea").nth(1).waitFor();

  await message.fill("Tidy the harbour");
  await page.locator(".composer-live-input-actions").getByRole("button", { name: "Queue next turn" }).click();
  await page.locator(".composer-queue").getByText("Queued · next turn").waitFor();
  expect(await phone.accessibilityFaults()).toEqual([]);
  await stopTurn(page, "Stop current turn and start the next queued message");
  await button("Resume sending").click();
  await answer.getByText("Tidy the harbour").waitFor();
  await answer.getByText("Your message is now in").waitFor();
  // A message that was sent must have left the queue.
  expect(await page.locator(".composer-queue").count()).toBe(0);
});
