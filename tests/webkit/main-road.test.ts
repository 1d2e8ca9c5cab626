/*
 * Walks through the app's main screens in a real WebKit: signing in, asking, scrolling, branching,
 * settings and an agent's work on a computer. The world supplies the servers and the account,
 * while webKit supplies the page that is worked. It is one long test whose steps build on each
 * other, so the questions, canvases and the collected faults carry through to the last line.
 */
import { afterAll, beforeAll, expect, test } from "vitest";
import { openWorld, type World } from "../whole-app.ts";
import { openWebKit, type WebKit } from "./open-webkit.ts";

let world: World;
let webKit: WebKit;
beforeAll(async () => {
  [world, webKit] = await Promise.all([openWorld(), openWebKit()]);
});
// The optional calls cover a setup that failed before both were assigned.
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

/** Every main screen belongs into this walk. */
test("the app works in WebKit, which every iPhone runs", async () => {
  const { page } = webKit;
  const person = await world.backend.auth.accounts.create();
  await world.openComputer(person, { name: "Study" });
  // As narrow as its window gets.
  await page.resize(447, 882);
  await page.goto(`${world.phoneUrl}/?phone=ios`);
  // The guide for newcomers has a walk of its own.
  await page.evaluate(() => localStorage.setItem("mossferry.onboarding.v2", "dismissed"));
  // Kept in sessionStorage, where the last line of the test can find it; a later fault replaces an
  // earlier one.
  await page.evaluate(() => {
    const note = (fault: unknown): void => {
      // This one only says that the rest is measured in the next frame.
      if (!/^ResizeObserver loop/.test(String(fault))) sessionStorage.setItem("uncaught", String(fault));
    };
    window.addEventListener("error", ({ message }) => note(message));
    window.addEventListener("unhandledrejection", ({ reason }) => note(reason));
  });
  // Returns only when the new question is the current one and the composer offers to branch from
  // it, so that the next question can follow at once.
  const ask = async (question: string): Promise<void> => {
    await page.click(".composer-shell textarea");
    await page.type(question);
    await page.click("button", "Send");
    await page.waitFor(".node-detail [aria-current=true]", question);
    await page.waitFor(".composer-shell", "Branching from");
  };

  await page.click("button", "Sign in / Sign up");
  // The account is chosen in a second window, and inPopup returns once that has closed.
  await page.inPopup(() => page.click("button", person.email));
  await ask("Why is the sky blue?");

  // WebKit once lost the end of a growing answer wherever a bold sentence closed.
  const bold = "**Twice a day the tide comes in, each time a little later than before.**";
  // Twenty sentences make the answer long enough to scroll, and the first check shows that the
  // view has followed its end.
  await ask(`Repeat after me: ${Array(20).fill(bold).join(" ")}`);
  await expect.poll(() => page.evaluate(isEndInSight)).toBe(true);
  // Far more than the answer's height, so the view stops at the top, and below at the end.
  await page.scroll(".node-detail-scroll", -10_000);
  await expect.poll(() => page.evaluate(isEndInSight)).toBe(false);
  await page.scroll(".node-detail-scroll", 10_000);
  await expect.poll(() => page.evaluate(isEndInSight)).toBe(true);

  await page.click(".node-detail button", "Close");
  await page.click("button", "Fit view");
  // Goes back to the first question, so the next one branches from there. With the tide question
  // that makes three nodes.
  await page.click(".turn-node", "Why is the sky blue?");
  await ask("And at night?");
  await page.click(".node-detail button", "Close");
  await expect.poll(() => page.evaluate(() => document.querySelectorAll(".turn-node").length)).toBe(3);

  await page.click("button", "Show canvas list");
  await page.click("button", "Settings");
  await page.click(".settings-panel label", "Advanced mode");
  await page.click(".settings-panel button", "Close");

  await page.click("button", "Show canvas list");
  await page.click("button", "New canvas");
  await page.click(".composer-shell button", "Agent");
  await page.click("[role=combobox]", "Execution computer");
  await page.click("[role=option]", "Study");
  await page.click(".composer-shell textarea");
  await page.type("!work");
  await page.click("button", "Send");
  await page.waitFor(".node-detail [aria-current=true]", "tide-gauge: read");
  await page.waitFor(".node-detail button", "Copy reply");

  expect(await page.evaluate(() => sessionStorage.getItem("uncaught"))).toBeNull();
});
