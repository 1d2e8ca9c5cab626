/*
 * Follows messages to an agent that are caught somewhere between the field, the upload, the
 * network and the computer, and checks that each one either runs once or comes back into its
 * field. Faults in the network and a frozen or restarted computer hold a message at a chosen
 * point; then the app is restarted, the account switched or a card deleted. A fault or a freeze
 * has to be in place before the message is sent, and the interruption waits until the page or the
 * network shows that the point is reached. The tests share one world, so faults are cleared after
 * each.
 */
import type { Locator } from "playwright-core";
import { afterAll, afterEach, beforeAll, expect, test } from "vitest";
import type { FaultRule } from "#emulators/network/faults.ts";
import { openAgent, stopTurn } from "./open-agent.ts";
import { openWorld, type World } from "./whole-app.ts";

let world: World;
beforeAll(async () => {
  world = await openWorld();
});
afterEach(() => world.network.faults.clear());
afterAll(() => world?.close());

/**
 * The same pattern sets the fault and later finds the uploads that the network has received.
 */
const upload = { method: "POST", path: "/storage/v1/object/attachments" };
const notes = { name: "notes.txt", mimeType: "text/plain", buffer: Buffer.from("The moon") };

/** Somebody has just sent a message with a file to an agent, and its upload takes its time. */
const sendWithFile = async (fault: Omit<FaultRule, "match">) => {
  const agent = await openAgent(world, "Codex");
  const { page, button, field, answer } = agent;
  page.setDefaultTimeout(15_000);
  const attach = async () => {
    await button("Add attachment").tap();
    // The wait for the chooser starts before the tap that opens it and is awaited only afterwards.
    // Awaited at once, it would block the tap; started later, it could miss the event.
    const chooser = page.waitForEvent("filechooser");
    await page.getByRole("menuitem", { name: "File" }).tap();
    await (await chooser).setFiles([notes]);
  };
  await attach();
  await field.fill("Deploy the release");
  world.network.faults.add({ match: upload, ...fault });
  await button("Send").tap();
  // Callers may rely on this: when they get the agent back, the upload is under way and still held
  // by the fault.
  await stateOf(answer, "Uploading attachments").waitFor();
  return agent;
};

const stateOf = (turn: Locator, text: string) => turn.locator(".detail-state", { hasText: text });

test("a message that had not left when the app was ended waits in its field; one that had left goes on, and runs once", async () => {
  // A minute is far longer than the 15 seconds that a step may take, so the upload cannot finish
  // before the restart.
  const { computer, phone, page, answer, button, field } = await sendWithFile({ delayMs: 60_000 });
  await phone.restart();
  // Otherwise the second sending would be held up by the same fault.
  world.network.faults.clear();
  await answer.getByText("The app was closed").waitFor();
  await button("Dismiss failed send").tap();
  await expect.poll(() => field.inputValue()).toBe("Deploy the release");
  await page.getByText("notes.txt").first().waitFor();

  // This time the message gets out of the phone but is not taken in by the computer. After the
  // restart it therefore goes on waiting instead of coming back as a failed send.
  computer.misbehave({ isFrozen: true });
  await button("Send").tap();
  await answer.getByText("Waiting for computer to receive").first().waitFor();
  await phone.restart();
  await stateOf(answer, "Waiting for computer confirmation").waitFor();
  computer.behave();
  await answer.getByText("notes.txt").first().waitFor();
  // The cards of all canvases are put into one list, so a second run would show up as a second
  // entry wherever it landed.
  await expect
    .poll(async () => (await phone.workspace()).flatMap(({ cards }) => cards.map(({ userMessage }) => userMessage)))
    .toEqual([expect.stringContaining("Deploy the release")]);
});

test("a message whose upload fails behind another account is there afterwards, and comes back into its field", async () => {
  const response = { status: 413, body: { message: "Too large" } };
  // The five seconds leave time to bring the other account on screen before the upload is refused.
  const { phone, page, field, answer, button } = await sendWithFile({ delayMs: 5_000, response });
  // Read while there is one account, so the first entry is surely the sender's.
  const [first = ""] = await page.evaluate(async () => (await api.auth.accounts()).map(({ userId }) => userId));
  const other = await world.backend.auth.accounts.create();
  await phone.signIn(other.email, "add-account");
  // The refusal has to arrive while the other account is on screen. Switching back earlier would
  // test an ordinary failed upload.
  await expect.poll(() => world.network.faults.received(upload).map(({ status }) => status)).toContain(413);
  // Its own result is refused, as that of every call that a switch outlives.
  await page.evaluate((userId) => api.auth.switchAccount(userId).catch(() => undefined), first);
  await answer.getByText("Too large").waitFor();
  await button("Dismiss failed send").tap();
  await expect.poll(() => field.inputValue()).toBe("Deploy the release");
  await page.getByText("notes.txt").first().waitFor();
});

test("what waited on the computer when its app was restarted is back in the field, but for what became a card", async () => {
  const { computer, page, button, field, answer } = await openAgent(world, "Codex");
  page.setDefaultTimeout(15_000);
  await field.fill("!long 90000 50");
  await button("Send").tap();
  // The first turn has to be running before anything can be queued behind it.
  await answer.getByText("The moon pulls the sea").first().waitFor();
  for (const text of ["!long 80000 50", "Sweep the deck", "Paint the mast"]) {
    await field.fill(text);
    await button("Queue next turn").first().tap();
    // Waiting for each receipt keeps the queue in the order of the list, on which the text
    // expected at the end depends.
    await page.locator(".composer-queue li", { hasText: text }).getByText("Received by computer").waitFor();
  }
  // Stopping the running turn lets the first queued message start and become a card. The other two
  // are still waiting when the computer restarts.
  await stopTurn(page, /^Stop/);
  await answer.getByText("!long 80000 50").waitFor();
  await answer.getByText("The moon pulls the sea").first().waitFor();
  await computer.restart();
  // The two that never ran come back in their order, one to a line. The message that became a card
  // must not be among them.
  await expect.poll(() => field.inputValue()).toBe("Sweep the deck\nPaint the mast");
});

test("a message queued just before the app was ended is in its field again, and then runs once", async () => {
  const { computer, phone, page, button, field, answer } = await openAgent(world, "Codex");
  page.setDefaultTimeout(15_000);
  const { faults } = world.network;
  // The phone knows the card that it speaks to from the computer alone.
  faults.add({ match: { path: "/rest/v1/nodes" }, delayMs: 30_000 });
  await field.fill("!long 90000 50");
  await button("Send").tap();
  await answer.getByText("The moon pulls the sea").first().waitFor();
  const match = { path: "remote_agent_enqueue" };
  // The call to queue the message is held for a minute and then dropped, so the app is ended while
  // it still has no reply.
  faults.add({ match, delayMs: 60_000, drop: "before" });
  await field.fill("Deploy the release");
  await button("Queue next turn").last().tap();
  // Only when the request with this text has been seen is the message on its way. A restart before
  // that would merely test a draft.
  await expect.poll(() => faults.received(match).at(-1)?.body).toContain("Deploy the release");
  await phone.restart();
  faults.clear();
  await expect.poll(() => field.inputValue(), { timeout: 30_000 }).toBe("Deploy the release");
  await button("Queue next turn").first().tap();
  // The long first turn has to end before the queued message gets its turn.
  await stopTurn(page, /^Stop/);
  const messages = async () => String(await computer.home.read("tide-table/messages.md"));
  await expect.poll(messages).toContain("Deploy the release");
  // Splitting at the text gives one piece more than there are occurrences: one run leaves two
  // pieces, so 1.
  expect([await field.inputValue(), (await messages()).split("Deploy the release").length - 1]).toEqual(["", 1]);
});

test("a message queued at the mouth of a tunnel runs once, and does not come back into the field", async () => {
  const { computer, page, button, field, answer } = await openAgent(world, "Codex");
  page.setDefaultTimeout(15_000);
  await field.fill("!long 3000 500");
  await button("Send").tap();
  await answer.getByText("The moon pulls the sea").first().waitFor();
  await field.fill("Deploy the release");
  const { faults } = world.network;
  const cutLine = () => faults.add({ match: { path: "remote_agent" }, drop: "before" });
  // The enqueue loses its reply only after it has got through, and cutLine blocks further calls to
  // the agent from then on. The computer thus has the message while the phone cannot learn of it.
  faults.add({ match: { path: "remote_agent_enqueue" }, times: 1, drop: "after", before: cutLine });
  await button("Queue next turn").last().tap();
  const messages = async () => String(await computer.home.read("tide-table/messages.md"));
  await expect.poll(messages, { timeout: 20_000 }).toContain("Deploy the release");
  // Checked while the line is still cut, when the phone might take the message for lost and put it
  // back. The last line checks again after the line is restored and the queue has gone.
  expect(await field.inputValue()).toBe("");
  faults.clear();
  await answer.getByText("Deploy the release").first().waitFor();
  await page.locator(".composer-queue").waitFor({ state: "detached" });
  expect([await field.inputValue(), (await messages()).split("Deploy the release").length - 1]).toEqual(["", 1]);
});

test("a message that waits below a card is called off with that card, and is in its field after an undo", async () => {
  const { computer, phone, page, button, field, answer } = await openAgent(world, "Codex", { screen: "wide" });
  page.setDefaultTimeout(15_000);
  await field.fill("Look around");
  await button("Send").click();
  await answer.getByText("Your message is now in").waitFor();
  // The first card has to be in the workspace before the computer freezes, as the second message
  // is to wait below it.
  await expect.poll(async () => (await phone.workspace())[0]?.cards).toHaveLength(1);
  computer.misbehave({ isFrozen: true });
  await field.fill("Deploy the release");
  await button("Send").click();
  await answer.getByText("Waiting for computer to receive").first().waitFor();
  // Several delete buttons can match the name; the one that is enabled is meant.
  await button("Delete this card and all its branches").and(page.locator(":enabled")).click();
  const withdrawals = () => world.network.faults.received({ path: "remote_agent_withdraw" });
  // The undo has to come after the withdrawal has succeeded. Only then is it certain that the text
  // returns from a message called off, and not from one still waiting.
  await expect.poll(() => withdrawals().map(({ status }) => status)).toContain(200);
  await page.getByRole("button", { name: "Undo" }).last().click();
  await expect.poll(() => field.inputValue()).toBe("Deploy the release");
});
