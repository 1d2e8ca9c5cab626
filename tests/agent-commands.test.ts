/*
 * Drives the slash commands and the existing sessions of two coding agents, by touch, on an
 * emulated phone. `openAgent` opens a conversation and returns the helpers that the tests share:
 * `run` enters a command, `button` finds one by its name, `answer` is where replies appear. Each
 * step waits for a visible result before the next, as a command could otherwise meet a dialog that
 * is still open.
 */
import { afterAll, beforeAll, expect, test } from "vitest";
import { Fingers } from "./fingers.ts";
import { openAgent } from "./open-agent.ts";
import { openWorld, type World } from "./whole-app.ts";

let world: World;
beforeAll(async () => {
  world = await openWorld();
});
afterAll(() => world?.close());

test("Codex's commands are found in the menu, and each does what it says", async () => {
  const { phone, page, button, field, answer, pressBack, run } = await openAgent(world, "Codex");
  // The field already holds a draft, so the menu has to work from its button, without a slash
  // being typed.
  await field.fill("Half a thought");
  await button("Open slash commands").tap();
  await button("expand /init").tap();
  await page.getByText("Create project AGENTS.md guidance").waitFor();
  expect(await phone.accessibilityFaults()).toEqual([]);
  await page.getByRole("option", { name: "/init" }).tap();
  await button("Generate").tap();
  await answer.getByText("AGENTS.md is written.").waitFor();

  // The search word is no command's name here. It has to lead to `/usage`, which takes it as an
  // argument.
  await run("/help weekly");
  await button("expand /usage").tap();
  await page.getByText("/usage [daily|weekly|cumulative]").waitFor();
  expect(await phone.accessibilityFaults()).toEqual([]);
  await pressBack();
  await run("/usage weekly");
  await page.getByRole("dialog", { name: "/usage" }).getByText("tokens").waitFor();
  await pressBack();

  await run("/review");
  await button("Start review").tap();
  await answer.getByText("An emulated review").waitFor();
  // The next command waits until the review is over and the field can send again.
  await button("Send").waitFor();
  await run("/compact");
  await button("Compact").tap();
  await answer.getByText("Context compacted.").waitFor();
  await run("/permissions");
  // A command that no longer exists has to say so.
  await page.getByText("/permissions has been removed.").waitFor();
});

test("the tap that opens a dialog answers nothing in it", async () => {
  const { page, button, field, answer } = await openAgent(world, "Codex");
  // What the keyboard leaves. The dialog's button comes to lie where the finger is.
  await page.setViewportSize({ width: 390, height: 500 });
  await field.fill("/review Are the tides right?");
  const box = await button("Run command").boundingBox();
  // A point 22 pixels in from the button's upper left corner. It is kept, as both taps must hit
  // the same place.
  const spot = { x: (box?.x ?? 0) + 22, y: (box?.y ?? 0) + 22 };
  const fingers = await Fingers.on(page);
  await fingers.tap(spot);
  await button("Start review").waitFor();
  // Makes sure that the dialog's button really lies under the finger. Otherwise an empty answer
  // would prove nothing.
  expect(await page.evaluate(({ x, y }) => document.elementFromPoint(x, y)?.textContent, spot)).toBe("Start review");
  expect(await answer.count()).toBe(0);
  // A second, separate tap on the same spot does count and starts the review.
  await fingers.tap(spot);
  await answer.getByText("Are the tides right?").waitFor();
});

test("Claude Code exports a conversation that began at the computer, and hears a question aside", async () => {
  const { phone, page, button, field, answer, pressBack, run } = await openAgent(world, "Claude Code");
  // Nothing was said in this conversation yet, so the command offers the sessions on the computer.
  await run("/export summer.txt");
  const sessions = page.getByRole("dialog", { name: "Existing Claude Code sessions" });
  await sessions.getByRole("button", { name: "Details" }).first().tap();
  await sessions.getByText("Question 1 about").waitFor();
  expect(await phone.accessibilityFaults()).toEqual([]);
  await sessions.getByRole("button", { name: "Export" }).tap();
  await button("Save file").waitFor();
  await pressBack();
  await run("/reload-skills");
  await page.getByText("Skills reloaded").waitFor();

  // The answer must still be running while the side chat is used. The `Stop` button at the end
  // confirms it.
  await field.fill("!long 30000 100");
  await button("Send").tap();
  // The second occurrence shows that the text is already streaming.
  await answer.getByText("The moon pulls the sea").nth(1).waitFor();
  await button("Side chat").tap();
  const aside = page.getByRole("dialog", { name: "Side chat" });
  await aside.getByRole("textbox").fill("Why the moon?");
  await aside.getByRole("button", { name: "Send" }).tap();
  await aside.getByText("This side chat is emulated.").waitFor();
  expect(await phone.accessibilityFaults()).toEqual([]);
  // A small phone on its side, beside its keyboard.
  await page.evaluate(() => window.emulatedPhone.setInsets({ top: 24 }));
  await page.setViewportSize({ width: 568, height: 158 });
  const hasRoom = () =>
    aside.evaluate((panel) => {
      const [list, send] = [".messages", "form > .button"].map((part) => panel.querySelector(part));
      const twoLines = 46;
      // If a part is missing, 0 and 999 stand in for its measures, and both fail in a window 158
      // high.
      return (list?.clientHeight ?? 0) >= twoLines && (send?.getBoundingClientRect().bottom ?? 999) <= innerHeight;
    });
  await expect.poll(hasRoom).toBe(true);
  // An iPhone, whose clock lies over the page, and whose keyboard leaves the window its height.
  await page.setViewportSize({ width: 393, height: 852 });
  await page.evaluate(() => {
    window.emulatedPhone.setInsets({ top: 47 });
    // Resizing the page would shrink the window too. Here the window keeps its 852 and only the
    // visible part becomes 440. Replacing the property raises no event, so one is sent by hand.
    Object.defineProperty(visualViewport, "height", { value: 440 });
    visualViewport?.dispatchEvent(new Event("resize"));
  });
  const isClear = () =>
    aside.evaluate((panel) => {
      const { top, bottom } = panel.getBoundingClientRect();
      // The panel has to fit between the clock, which ends at 47, and the keyboard, which begins
      // at 440.
      return top >= 47 && bottom <= 440;
    });
  await expect.poll(isClear).toBe(true);
  await aside.getByRole("button", { name: "Close" }).tap();
  // Closing the side chat has not ended the main answer.
  await button("Stop").waitFor();
});

test("a conversation with Codex that began at the computer goes on as a canvas", async () => {
  const { phone, page, button, field, answer } = await openAgent(world, "Codex");
  await button("Browse existing sessions").tap();
  const sessions = page.getByRole("dialog", { name: "Existing Codex sessions" });
  // The second session is still running and is refused with a message. The first can be imported.
  await sessions.getByRole("button", { name: "Import" }).nth(1).tap();
  await sessions.getByText("The session is running.").waitFor();
  await sessions.getByRole("button", { name: "Import" }).first().tap();
  await page.locator(".turn-node").last().tap();
  expect(await phone.accessibilityFaults()).toEqual([]);
  await field.fill("And now?");
  await button("Send").tap();
  // The follow-up question appears, so the imported conversation can be continued.
  await answer.getByText("And now?").waitFor();
});
