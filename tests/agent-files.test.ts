/*
 * Shows what an agent's pictures and files look like on a phone, while their content tries to run
 * scripts. `openAnswer` writes the files to an emulated computer, has an agent answer, and opens
 * that answer. Each script would set `hasRun` on the top window, so one look at the end tells
 * whether any of them ran. One test goes by touch on a narrow screen, the other by keys on a wide
 * one.
 */
import { afterAll, beforeAll, expect, test } from "vitest";
import { projectPath } from "#emulators/computer/home/home-folder.ts";
import { Fingers } from "./fingers.ts";
import { stretchTimers } from "./stretch-timers.ts";
import { type Device, openWorld, type World } from "./whole-app.ts";

let world: World;
beforeAll(async () => {
  world = await openWorld();
});
afterAll(() => world?.close());

/**
 * Set on the top window, so that a script running inside a frame would be noticed too.
 */
const script = "window.top.hasRun = true";
/**
 * Tries three ways: a load handler, a script element, and an image that fails inside embedded
 * HTML. The teal area is what should be seen.
 */
const hostileDrawing = `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 8 5" onload="${script}"><script>${script}</script>
  <foreignObject width="8" height="5"><img xmlns="http://www.w3.org/1999/xhtml" src="x" onerror="${script}"/></foreignObject>
  <rect width="8" height="5" fill="teal"/></svg>`;
/**
 * A failing image and a `javascript:` link, followed by an ordinary picture whose relative path
 * leads to the drawing above.
 */
const hostileText = `# Tides\n\n<img src=x onerror="${script}">\n\n[Run](javascript:${script})\n\n![Tide](images/tide.svg)`;

/** A phone with the answer of an agent on screen, whose computer holds files that would like to run. */
const openAnswer = async (screen: Device["screen"], content: string) => {
  const person = await world.backend.auth.accounts.create();
  const computer = await world.openComputer(person);
  // Both files have to be there before the agent is asked.
  await computer.home.write(`${projectPath}/images/tide.svg`, hostileDrawing);
  await computer.home.write(`${projectPath}/README.md`, hostileText);
  const phone = await world.openPhone("android", { screen });
  await phone.signIn(person.email);
  await phone.page.evaluate(
    async ([directory = "", text = ""]) => {
      // Calls `look` until it gives something other than undefined, with 200 ms between the calls.
      // An error in `look` ends the wait.
      const later = <Result>(look: () => Promise<Result | undefined>): Promise<Result> =>
        look().then((found) => found ?? new Promise((done) => setTimeout(() => done(later(look)), 200)));
      const device = await later(async () => (await api.remoteAgent.devices())[0]);
      const { id: canvasId } = await api.canvas.create("Tides");
      await api.node.send({
        canvasId,
        parentId: null,
        content: text,
        providerId: "__codex_agent__",
        model: "gpt-5.5-codex",
        execution: { type: "codex", remoteTarget: { deviceId: device.id, epoch: device.epoch, directory } },
      });
      await later(async () => {
        // Each round syncs first, so the finished card is found as soon as the cloud has it.
        await api.sync.now();
        return (await api.node.tree(canvasId)).find(({ status }) => status === "done");
      });
    },
    [projectPath, content],
  );
  // The canvas was made through `api`. After a new start it is on screen with its card selected,
  // ready for the click.
  await phone.restart();
  const { page } = phone;
  await page.locator("[data-selected] .turn-question").click();
  const answer = page.locator(".detail-turn");
  await answer.waitFor();
  return {
    phone,
    page,
    answer,
    // This looks once and does not wait, so a change that takes time has to be polled.
    isOpen: (selector: string) => page.locator(selector).isVisible(),
    hasRun: () => page.evaluate(() => "hasRun" in window),
  };
};

test("by thumb: an agent's pictures fill the screen, have a menu, and Back closes one thing at a time", async () => {
  const { phone, page, answer, isOpen, hasRun } = await openAnswer("phone", "!image");
  const drawing = answer.getByRole("button", { name: "Enlarge image" }).last();
  await expect.poll(() => answer.locator("img").count()).toBe(2);
  await answer.getByRole("button", { name: "Show previous image" }).tap();
  // The earlier picture joins the two that are shown and replaces neither.
  await expect.poll(() => answer.locator("img").count()).toBe(3);
  // The drawing measures only 8 by 5 by its view box, so this height shows that it was scaled up.
  await expect.poll(async () => (await drawing.boundingBox())?.height).toBeGreaterThan(100);
  expect(await phone.accessibilityFaults()).toEqual([]);

  await drawing.tap();
  await page.locator("[data-image-viewer] img").waitFor();
  const fingers = await Fingers.on(page);
  // The finger stays down until the menu has come. Lifting it afterwards must close neither the
  // menu nor the viewer.
  await fingers.down({ x: 200, y: 400 });
  await page.getByRole("menu").waitFor();
  await fingers.up();
  const layers = async () => [await isOpen('[role="menu"]'), await isOpen("[data-image-viewer]")];
  expect(await layers()).toEqual([true, true]);
  // A tap beside the menu closes the menu alone. Back then closes the viewer, and the answer
  // stays.
  await fingers.tap({ x: 20, y: 700 });
  await expect.poll(layers).toEqual([false, true]);
  await page.evaluate(() => window.emulatedPhone.pressBack());
  await expect.poll(layers).toEqual([false, false]);
  expect([await answer.isVisible(), await hasRun()]).toEqual([true, false]);
});

test("by keys: an agent's files are read, followed and downloaded, and nothing in them runs", async () => {
  const { phone, page, answer, isOpen, hasRun } = await openAnswer("wide", "!files");
  await answer.getByRole("button", { name: "README" }).press("Enter");
  const viewer = page.locator("[data-markdown-viewer]");
  // The picture was found by its path relative to the file.
  await viewer.getByRole("button", { name: "Enlarge image" }).waitFor();
  // The text's only link is the one that would run a script, so none may be left.
  expect(await viewer.getByRole("link").count()).toBe(0);
  expect(await phone.accessibilityFaults()).toEqual([]);
  await page.keyboard.press("Escape");
  await viewer.waitFor({ state: "detached" });

  await stretchTimers(page, 4_000);
  const file = answer.getByRole("button", { name: "Before you sail" });
  await file.focus();
  await file.dispatchEvent("contextmenu");
  // The menu opens by an event on the focused file, then two steps down and Enter choose the
  // download.
  for (const key of ["ArrowDown", "ArrowDown", "Enter"]) await page.keyboard.press(key);
  await answer.getByRole("img", { name: "Downloaded" }).waitFor();
  // The agent names a file that does not exist. The answer itself has to say so.
  await answer.getByRole("button", { name: "gone.txt" }).click();
  await answer.getByRole("alert").getByText("The computer does not have this file").waitFor();
  expect([await isOpen('[role="menu"]'), await hasRun()]).toEqual([false, false]);
  expect(phone.printed.filter((line) => line.startsWith("Uncaught"))).toEqual([]);
});
