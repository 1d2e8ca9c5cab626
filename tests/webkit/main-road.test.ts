import { afterAll, beforeAll, expect, test } from "vitest";
import { openWorld, type World } from "../whole-app.ts";
import { openWebKit, type WebKit } from "./open-webkit.ts";

let world: World;
let webKit: WebKit;
beforeAll(async () => {
  [world, webKit] = await Promise.all([openWorld(), openWebKit()]);
});
afterAll(async () => {
  await webKit?.close();
  await world?.close();
});

/** Runs in the page. */
const isEndInSight = (): boolean => {
  const answer = [...document.querySelectorAll(".node-detail .markdown-body")].at(-1);
  const { left = 0, bottom = 0 } = answer?.getBoundingClientRect() ?? {};
  return answer?.contains(document.elementFromPoint(left + 5, bottom - 5)) ?? false;
};

test("every main screen works in the engine that iPhones have", async () => {
  const { page } = webKit;
  // As narrow as its window gets.
  await page.resize(447, 882);
  await page.goto(`${world.phoneUrl}/?phone=ios`);
  await page.evaluate(() => {
    const faults: string[] = [];
    Object.assign(globalThis, { faults });
    window.addEventListener("error", ({ message }) => faults.push(message));
    window.addEventListener("unhandledrejection", ({ reason }) => faults.push(String(reason)));
  });
  const ask = async (question: string): Promise<void> => {
    await page.press(".composer-shell textarea");
    await page.type(question);
    await page.press("button", "Send");
    await page.see(".node-detail [aria-current=true]", question);
    await page.see(".composer-shell", "Branching from");
  };

  await page.press("button", "Sign in / Sign up");
  await page.inNewWindow(() => page.press("button", "New account"));
  await ask("Why is the sky blue?");

  await ask("Count to 450");
  await expect.poll(() => page.evaluate(isEndInSight)).toBe(true);
  await page.scroll(".node-detail-scroll", -10_000);
  await expect.poll(() => page.evaluate(isEndInSight)).toBe(false);
  await page.scroll(".node-detail-scroll", 10_000);
  await expect.poll(() => page.evaluate(isEndInSight)).toBe(true);

  await page.press(".node-detail button", "Close");
  await page.press("button", "Fit view");
  await page.press(".turn-node", "Why is the sky blue?");
  await ask("And at night?");
  await page.press(".node-detail button", "Close");
  await expect.poll(() => page.evaluate(() => document.querySelectorAll(".turn-node").length)).toBe(3);

  await page.press("button", "Show canvas list");
  await page.press("button", "Settings");
  await page.press(".settings-panel label", "Advanced mode");
  await page.press(".settings-panel button", "Close");

  expect(await page.evaluate(() => (globalThis as unknown as { faults: readonly string[] }).faults)).toEqual([]);
});
