/*
 * Walks the built app the way its user does, by tapping, clicking and typing on the page, and
 * checks what comes on screen. One world is opened for the whole run, while each test opens a
 * phone of its own and makes a new account on it through `Person`. What the app asked of a model
 * is read from the emulated network, whose record and faults the tests share, so questions name
 * their screen and added faults have to be cleared. Most `Person` methods end by waiting for
 * something visible, which lets the next step start from a settled screen.
 */
import type { Locator, Page } from "playwright-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import { createPaperHost } from "#emulators/web/papers/paper-host.ts";
import { pdfFile, pngFile } from "#engine/context/attachments/testing/sample-files.ts";
import { arxivHost } from "#engine/shared/build-settings.ts";
import { Fingers, type Point } from "./fingers.ts";
import { openWorld, type World } from "./whole-app.ts";

let world: World;
beforeAll(async () => {
  // The extra host lets the arXiv test fetch its paper from the emulated network.
  world = await openWorld(createPaperHost());
});
afterAll(() => world.close());

/** Someone who has only the screen: with a thumb on a phone, or with mouse and keys at a wide window. */
class Person {
  readonly page: Page;
  /**
   * Has to agree with the screen that the page was opened with, as Playwright refuses to tap in a
   * context without touch.
   */
  readonly byTouch: boolean;

  constructor(page: Page, screen: "phone" | "wide") {
    this.page = page;
    this.byTouch = screen === "phone";
  }

  get field(): Locator {
    return this.page.getByPlaceholder("Type a message…");
  }

  /** The turn that the detail panel is open for. */
  get turn(): Locator {
    return this.page.locator("[data-detail-node-id][aria-current=true]");
  }

  /**
   * Looked up anew at each use, like the other locators here, so it follows whichever turn is
   * current. Of several rendered texts in a turn, the last counts as the answer.
   */
  get answer(): Locator {
    return this.turn.locator(".markdown-body").last();
  }

  /**
   * Kept to the composer and to the exact name, since Playwright fails an action when two elements
   * match.
   */
  button(name: string): Locator {
    return this.page.locator(".composer-shell").getByRole("button", { name, exact: true });
  }

  /**
   * The text may be just a part of the question, but it must fit a single card of the canvas, or
   * pressing and waiting fail.
   */
  card(question: string): Locator {
    return this.page.locator(".react-flow__node", { hasText: question });
  }

  press(control: Locator): Promise<void> {
    return this.byTouch ? control.tap() : control.click();
  }

  /**
   * `down` is a distance from the starting point, not a target: -90 moves the finger 90 pixels up.
   */
  async drag(from: Point, down: number): Promise<void> {
    const fingers = await Fingers.on(this.page);
    await fingers.slide(from, { x: 0, y: down });
    await fingers.up();
  }

  async signIn(): Promise<void> {
    // Waiting begins before the press, because the popup may open while the press is still under
    // way and would then be missed.
    const opened = this.page.waitForEvent("popup");
    await this.press(this.page.getByRole("button", { name: "Sign in / Sign up" }));
    await (await opened).getByRole("button", { name: "New account" }).click();
    await this.field.waitFor();
  }

  /**
   * Adds to what the field already holds. After "four", writing "\nfive" makes a fifth line.
   */
  async write(text: string): Promise<void> {
    await this.press(this.field);
    await this.page.keyboard.type(text);
  }

  /** Sends what stands in the field, and waits for the card with this question. */
  async send(question: string): Promise<void> {
    // Noted before sending, because the new turn is recognised by an id that was not there, not by
    // its text. The same question can therefore be asked several times in a row.
    const before = await this.page.locator("[data-detail-node-id]").evaluateAll(idsOfTurns);
    if (this.byTouch) await this.button("Send").tap();
    else {
      // Pressing Tab on the field focuses it first, so it does not matter which control was used
      // last.
      await this.field.press("Tab");
      // Past the microphone.
      for (const key of ["Tab", "Enter"]) await this.page.keyboard.press(key);
    }
    // With no turn open, the looked-up id is "", which `idsOfTurns` also puts into `before`, so
    // the poll goes on until a turn with a new id is current.
    await expect.poll(async () => before.includes((await this.turn.evaluateAll(idsOfTurns))[0] ?? "")).toBe(false);
    await this.turn.getByText(question).first().waitFor();
  }

  async ask(question: string): Promise<void> {
    await this.write(question);
    await this.send(question);
  }

  /**
   * The line about branching stands for a finished answer, so this belongs after `send`, which has
   * already moved on to the new turn. The text is that of the whole turn, not just of the answer.
   */
  async answered(): Promise<string> {
    await this.page.getByText(/^Branching from/).waitFor();
    return await this.turn.innerText();
  }

  async choose(select: string, option: RegExp): Promise<void> {
    // Without the exact name, "Model" would also match "Model provider".
    const closed = this.page.getByRole("combobox", { name: select, exact: true });
    await this.press(closed);
    await this.press(this.page.getByRole("option", { name: option }));
    // The same pattern has to fit both the option in the list and the closed box, which shows that
    // the choice has been taken over.
    await closed.filter({ hasText: option }).waitFor();
  }

  async attach(item: string, ...files: readonly (readonly [name: string, bytes: Uint8Array])[]): Promise<void> {
    await this.press(this.button("Add attachment"));
    const asked = this.page.waitForEvent("filechooser");
    await this.press(this.page.getByRole("menuitem", { name: item }));
    await (await asked).setFiles(files.map(([name, bytes]) => ({ name, mimeType: "", buffer: Buffer.from(bytes) })));
  }

  /** Closes the detail panel, and brings all cards into view. */
  async showCanvas(): Promise<void> {
    // Needs an open panel, otherwise the press waits for a button that never comes.
    await this.press(this.page.locator("[data-onboarding-close-detail]"));
    await this.turn.waitFor({ state: "detached" });
    await this.press(this.page.getByRole("button", { name: "Fit view" }));
  }

  async turnOnAdvancedMode(): Promise<void> {
    const showList = this.page.getByRole("button", { name: "Show canvas list" });
    // `isVisible` answers at once without waiting, so the screen should have settled before this
    // is called. When the list is already open, the step is skipped.
    if (await showList.isVisible()) await this.press(showList);
    await this.press(this.page.getByRole("button", { name: /^Settings/ }));
    const settings = this.page.locator(".settings-panel");
    // This press toggles, so the method turns the mode on only if it was off.
    await this.press(settings.getByRole("checkbox", { name: "Advanced mode" }));
    await this.press(settings.getByRole("button", { name: "Close", exact: true }));
  }

  /** How far a counting answer has come. */
  async counted(): Promise<number> {
    // Counts the parts between spaces: "1 2 3" gives 3. An answer that is still empty gives 1, not
    // 0.
    return (await this.answer.innerText()).split(" ").length;
  }
}

/**
 * Runs inside the page, so it can use nothing from outside its own body. The closing "" makes an
 * empty list give [""], which `send` reads as no turn yet.
 */
const idsOfTurns = (turns: readonly HTMLElement[]): readonly string[] => [
  ...turns.map(({ dataset }) => dataset.detailNodeId ?? ""),
  "",
];

/**
 * A later request on the same branch may carry this text too, as part of its context.
 */
const requestsSaying = (text: string) =>
  world.network.faults.received({ method: "POST", path: "/model-proxy/" }).filter(({ body }) => body.includes(text));

test.each(["phone", "wide"] as const)("%s: from signing in to a branched canvas, and back to it", async (screen) => {
  const phone = await world.openPhone("android", { screen });
  const { page } = phone;
  const person = new Person(page, screen);
  await person.signIn();
  expect(await phone.accessibilityFaults()).toEqual([]);

  // A first question makes a canvas, which names itself after the answer.
  const first = "Please tell me in one sentence: why do the tides rise?";
  await person.ask(first);
  expect(await person.answered()).toMatch(/moon/i);
  const canvasName = page.locator(".canvas-name");
  await expect.poll(() => canvasName.textContent()).toBe("Why the tides rise");
  const name = await canvasName.textContent();

  // An answer grows until it is stopped. What is written meanwhile stays in the field, and with its card.
  await person.choose("Model provider", /^OpenAI/);
  // Long enough to be stopped midway: the numbers and spaces come to about 43,900 characters, or
  // some 44 seconds at the world's pace of 1,000 a second.
  await person.ask("Count to 9000");
  await expect.poll(() => person.counted()).toBeGreaterThan(25);
  const forLater = `Reply with "ferry news, ${screen}"`;
  await person.write(forLater);
  await person.press(person.button("Stop generating"));
  // The stopped answer still counts as a turn, next to the first question.
  await page.getByText("Branching from “Count to 9000” · 2 turns of context").waitFor();
  expect(await person.field.inputValue()).toBe(forLater);

  // A second branch, with a photo and a PDF, to another model. A file that is none is named and left out.
  await person.showCanvas();
  await person.press(person.card(first));
  await page.getByText(/· 1 turn of context$/).waitFor();
  // The draft belongs to the other card, so it must not show here.
  expect(await person.field.inputValue()).toBe("");
  // A real picture of known size, which the answer has to report as 120 × 90.
  const photo = await page.screenshot({ clip: { x: 0, y: 0, width: 120, height: 90 } });
  await person.attach("Photos & Camera", ["harbour.png", photo]);
  await person.button("Open attachment harbour.png").locator("img").waitFor();
  await person.attach("Files", ["tides.pdf", pdfFile(2_000)], ["empty.pdf", new Uint8Array()]);
  await page.getByRole("alert").getByText("empty.pdf: the file is empty").waitFor();
  await person.choose("Model provider", /^Claude/);
  await person.choose("Model", /^Sonnet 5\.5/);
  await person.press(person.button("Web search"));
  await expect.poll(() => person.button("Web search").getAttribute("aria-pressed")).toBe("false");
  await person.write(`What do these show, ${screen}?`);
  expect(await phone.accessibilityFaults()).toEqual([]);
  await person.send("What do these show");
  // Two files, the photo and the PDF: the empty one was not sent.
  expect(await person.answered()).toMatch(/Files received: 2[\s\S]*120 × 90[\s\S]*PDF/);
  expect(await page.locator(".composer-attachments").count()).toBe(0);
  const [withFiles] = requestsSaying(`What do these show, ${screen}?`);
  expect(withFiles?.body).toMatch(/"model":"claude-sonnet-5-5/);
  // The search was switched off, and nothing of the sibling branch may slip into this context.
  expect(withFiles?.body).not.toMatch(/web_search|Count to/);

  // Back on the first branch the draft has waited. It goes out with more thought, and may search the web.
  await person.showCanvas();
  await person.turnOnAdvancedMode();
  await person.press(person.card("Count to 9000"));
  expect(await person.field.inputValue()).toBe(forLater);
  await person.choose("Reasoning effort", /^High/);
  // It was switched off on the other branch and stayed so, which makes this press switch it on
  // again.
  await person.press(person.button("Web search"));
  await person.send(forLater);
  expect(await person.answered()).toMatch(/Sources \(\d\)/);
  // Only the inner words are looked for, since the quotation marks around them are escaped in a
  // JSON body. The lookaheads accept the two settings in either order.
  expect(requestsSaying(`ferry news, ${screen}`)[0]?.body).toMatch(/^(?=.*web_search)(?=.*"effort":"high")/);

  // The page is closed in the middle of an answer.
  await person.ask("Count to 8000");
  // The app puts a growing answer away from time to time, and the screen does not tell when.
  const stored = async () =>
    (await page.evaluate(() => api.node.completionSummary())).find(
      ({ userMessage }) => userMessage === "Count to 8000",
    );
  // Reloading only once the number 20 has been stored makes sure that there is a partial answer to
  // find afterwards.
  await expect.poll(stored).toMatchObject({ status: "streaming", assistantMessage: expect.stringContaining(" 20 ") });
  await phone.restart();
  await expect.poll(() => person.answer.innerText()).toMatch(/^1 2 3 .* 19 20 /);
  expect(await person.turn.getByRole("alert").innerText()).toMatch(/^The app closed before/);
  expect(await canvasName.textContent()).toBe(name);
  expect(await page.locator(".composer-model-actions").innerText()).toMatch(/^Claude\s+Sonnet 5\.5[\s\S]+High/);
  await person.showCanvas();
  const questions = [first, "Count to 9000", "What do these show", forLater, "Count to 8000"];
  for (const question of questions) await person.card(question).waitFor();
  // Counting does not wait, so the loop before it lets the cards appear first. Equal numbers mean
  // that neither the stop nor the restart left a card too many.
  expect(await page.locator(".react-flow__node").count()).toBe(questions.length);
  expect(phone.printed.filter((line) => line.startsWith("Uncaught"))).toEqual([]);
  await page.close();
});

test("a question that finds no network, or a refusal, says so on its card, and the next one can follow", async () => {
  const { page } = await world.openPhone("ios", { screen: "phone" });
  const person = new Person(page, "phone");
  await person.signIn();
  // Follows the current turn, so after each `ask` it means the alert on the newest card.
  const failure = person.turn.getByRole("alert");

  await page.evaluate(() => window.emulatedPhone.setOnline(false));
  await person.ask("Count to 7");
  expect(await failure.innerText()).toMatch(/The model request failed/);

  await page.evaluate(() => window.emulatedPhone.setOnline(true));
  const refusal = { status: 402, body: { error: { code: "ACCOUNT_BUDGET_EXCEEDED" } } };
  world.network.faults.add({ match: { method: "POST", path: "/model-proxy/" }, response: refusal });
  await person.ask("Count to 7");
  expect(await failure.innerText()).toMatch(/Your allowance is used up/);

  // Faults hold for the whole world, and this one would refuse the model requests of later tests
  // as well.
  world.network.faults.clear();
  await person.ask("Count to 7");
  expect(await person.answered()).toMatch(/1 2 3 4 5 6 7/);
  expect(await person.field.inputValue()).toBe("");
  await page.close();
});

test("a paper and pasted pictures go with a message, and however many they are, the field stays in sight", async () => {
  const { page } = await world.openPhone("android", { screen: "phone" });
  const person = new Person(page, "phone");
  await person.signIn();
  await person.ask("Count to 2");
  await person.answered();
  const waitingFiles = page.locator(".composer-attachments li");

  await person.attach("Files", ["hollow.png", pngFile(20, 20, 100)]);
  await page.getByRole("alert").getByText("hollow.png: the image is damaged").waitFor();
  await person.press(person.button("Add attachment"));
  await person.press(page.getByRole("menuitem", { name: "arXiv" }));
  await page.getByRole("dialog").getByRole("textbox").fill(`https://${arxivHost}/abs/2401.00001v2`);
  await page.keyboard.press("Enter");
  await person.button("Open attachment arxiv-2401.00001v2.pdf").waitFor();

  await person.choose("Model provider", /^Claude/);
  const photo = await page.screenshot({ clip: { x: 0, y: 0, width: 120, height: 90 } });
  await page.context().grantPermissions(["clipboard-read", "clipboard-write"]);
  // The bytes cross into the page as a plain array of numbers and are put together again there.
  await page.evaluate((bytes) => {
    const picture = new Blob([new Uint8Array(bytes)], { type: "image/png" });
    return navigator.clipboard.write([new ClipboardItem({ "image/png": picture })]);
  }, Array.from(photo));
  await person.write("What do these show?");
  // The paper already waits, so nine pictures bring the list to 10 and the tenth paste is turned
  // down. The damaged image was never added.
  for (let paste = 0; paste < 10; paste += 1) await page.keyboard.press("ControlOrMeta+V");
  await page.getByRole("alert").getByText("You can paste up to 10 images").waitFor();
  expect(await waitingFiles.count()).toBe(10);
  expect(await page.locator(".node-detail-composer").evaluate((host) => host.scrollHeight - host.clientHeight)).toBe(0);
  // At most 337.6 of the 844 pixels of the phone's height.
  expect((await page.locator(".composer-shell").boundingBox())?.height).toBeLessThan(844 / 2.5);

  await person.send("What do these show?");
  expect(await person.answered()).toMatch(/Files received: 10[\s\S]*PDF/);
  await page.close();
});

test("the field rises above the keyboard only as far as it must, stays there for a tool, and comes back", async () => {
  const { page } = await world.openPhone("android", { screen: "phone" });
  const person = new Person(page, "phone");
  await person.signIn();
  // Rounded, so that fractions of a pixel do not upset the exact comparisons.
  const edges = () =>
    page.locator(".composer-input-surface").evaluate((surface) => {
      const { top, bottom } = surface.getBoundingClientRect();
      return { top: Math.round(top), bottom: Math.round(bottom) };
    });
  /** An Android phone announces its keyboard, and then shrinks the window. */
  const setKeyboard = async (height: number): Promise<void> => {
    await page.evaluate((pixels) => window.emulatedPhone[pixels > 0 ? "showKeyboard" : "hideKeyboard"](pixels), height);
    await page.setViewportSize({ width: 390, height: 844 - height });
    await page.waitForFunction((wanted) => innerHeight === wanted, 844 - height);
    // The second frame callback runs after the first frame has been laid out, so the edges are
    // measured in their new place.
    await page.evaluate(() => new Promise((painted) => requestAnimationFrame(() => requestAnimationFrame(painted))));
  };

  const resting = await edges();
  await person.write("Count to 3");
  await setKeyboard(100);
  // A keyboard of 100 pixels does not reach the field, so nothing may move.
  expect(await edges()).toEqual(resting);
  await setKeyboard(400);
  // The window is 844 - 400 = 444 pixels high, and the field keeps 8 pixels above the keyboard.
  expect((await edges()).bottom).toBe(444 - 8);
  await setKeyboard(714);
  // Only 130 pixels remain, and the field keeps its gap of 8 at both ends.
  expect(await edges()).toEqual({ top: 8, bottom: 130 - 8 });

  await setKeyboard(400);
  await person.press(person.button("Web search"));
  // Losing the focus here would put a real keyboard away.
  expect(await person.field.evaluate((field) => field.matches(":focus"))).toBe(true);
  await setKeyboard(0);
  expect(await edges()).toEqual(resting);

  // A finger beside the composer lifts it, and brings it back no lower than it was.
  await person.drag({ x: 300, y: 300 }, -90);
  await expect.poll(edges).toMatchObject({ top: resting.top - 90 });
  // Drags 200 down although only 90 were gained, to show that the field stops at its resting
  // place.
  await person.drag({ x: 300, y: 60 }, 200);
  await expect.poll(edges).toEqual(resting);

  // In the panel the field grows with its lines, and the composer is scrolled to it.
  await person.send("Count to 3");
  await person.write("one\ntwo\nthree\nfour");
  await setKeyboard(560);
  const { top, bottom } = await edges();
  // Four lines of 24 pixels and 22 around them make 118, within a window of 844 - 560 = 284.
  expect([bottom - top, bottom <= 284]).toEqual([4 * 24 + 22, true]);

  // Dragged taller there, it still gives way to the keyboard. Dragged back, it follows its text again.
  await setKeyboard(0);
  const low = await edges();
  await person.drag({ x: 200, y: 450 }, -300);
  // The lower edge stays, so the field itself has grown by 300 pixels.
  await expect.poll(edges).toEqual({ top: low.top - 300, bottom: low.bottom });
  await setKeyboard(400);
  expect((await edges()).bottom).toBe(low.bottom - 400);
  await setKeyboard(0);
  // Again farther than needed, 400 against 300: the height stops at what the text takes up.
  await person.drag({ x: 60, y: 24 }, 400);
  await expect.poll(edges).toEqual(low);
  await person.write("\nfive");
  // One more line adds 24 pixels at the top, so the dragged height no longer holds.
  expect(await edges()).toEqual({ top: low.top - 24, bottom: low.bottom });
  await page.close();
});
