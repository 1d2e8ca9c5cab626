import type { Page } from "playwright-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import { openAgent } from "./open-agent.ts";
import { openWorld, type World } from "./whole-app.ts";

let world: World;
beforeAll(async () => {
  world = await openWorld();
});
afterAll(() => world?.close());

/** Notes what the send button would do, each time that this changes. */
const noteSendButton = (page: Page) =>
  page.evaluateHandle(() => {
    // The caller gets a handle to this very array, so reading it later includes titles noted after
    // the return. Nothing is noted until the first mutation.
    const names: string[] = [];
    const look = (): void => {
      const name = document.querySelector<HTMLElement>(".composer-send")?.title ?? "";
      // On an empty list `at(-1)` is undefined, so the first title is recorded; repeats of the
      // last one are dropped.
      if (names.at(-1) !== name) names.push(name);
    };
    new MutationObserver(look).observe(document.body, { subtree: true, childList: true, attributes: true });
    return names;
  });

test.each(["Codex", "Claude Code"] as const)("what one writes goes along when %s goes on by itself", async (engine) => {
  const { page, button, field } = await openAgent(world, engine);
  const turns = page.locator(".detail-turn");
  const waiting = page.locator(".composer-queue li");
  const queue = page.locator(".composer-send[title='Queue next turn']");
  // It works until its questions are answered.
  await field.fill("!ask");
  await button("Send").tap();
  await page.getByRole("dialog").getByRole("button", { name: "Collapse" }).tap();
  for (const [index, text] of ["!long 90000 100", "Sweep", "Dust", "Paint"].entries()) {
    await field.fill(text);
    await queue.tap();
    // Waiting for the entry at `index` before typing the next text fixes the order, with "!long
    // 90000 100" at 0 and "Paint" at 3.
    await waiting.nth(index).waitFor();
  }
  await page.setViewportSize({ width: 844, height: 390 });
  const isFieldInReach = await page.locator(".node-detail-composer").evaluate((area) => {
    area.scrollTop = 0;
    // A missing button gives NaN, and a comparison with NaN is false, so the check fails instead
    // of passing by accident.
    const { bottom = Number.NaN } = area.querySelector(".composer-send")?.getBoundingClientRect() ?? {};
    return bottom <= window.innerHeight;
  });
  expect(isFieldInReach).toBe(true);
  await page.setViewportSize({ width: 390, height: 844 });

  await button("Side chat").tap();
  const aside = page.getByRole("dialog", { name: "Side chat" });
  await aside.getByRole("textbox").fill("And how");
  await page.keyboard.press("Escape");
  await field.fill("A long message");
  const names = await noteSendButton(page);
  // As from another device.
  await page.evaluate(async () => {
    // The answers go through the page's `api`, not through the collapsed dialog.
    for (const { id } of await api.userInput.list()) await api.userInput.answer(id, null);
  });

  await turns.nth(1).waitFor();
  await expect.poll(() => queue.isEnabled()).toBe(true);
  // A single noted title means that the button did not switch to another action, even briefly,
  // while the next turn began; the draft has to be untouched too.
  expect([await field.inputValue(), await names.jsonValue()]).toEqual(["A long message", ["Queue next turn"]]);
  await button("Expand side chat").tap();
  expect(await aside.getByRole("textbox").inputValue()).toBe("And how");
});
