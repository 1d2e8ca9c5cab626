/*
 * Drives the whole app through its pages and checks that conversations outlive restarts, reach a
 * second device of the same account, and keep what had come when an answer is stopped. The tests
 * share one world, opened before them and closed after, while each opens devices of its own.
 * Questions go through `ask`, which gives back the finished card and the pieces of text seen on
 * the way. `workspace` gives a snapshot to compare across a restart or between devices.
 */
import { afterAll, beforeAll, expect, test } from "vitest";
import { pngFile } from "#engine/context/attachments/testing/sample-files.ts";
import { claudeProviderId, openAiProviderId } from "#engine/models/built-in/provider-table.ts";
import { openWorld, type World } from "./whole-app.ts";

let world: World;
beforeAll(async () => {
  world = await openWorld();
});
afterAll(() => world.close());

/** The bridge tells of its requests. On a busy machine, something in the background may take too long. */
const expectedLines = /CapacitorHttp|^Failed to load|TimeoutError/;

test.each(["android", "ios"] as const)("%s: what is said on one phone is on the other", async (kind) => {
  const phone = await world.openPhone(kind);
  await phone.signIn("New account");
  const { email } = await phone.page.evaluate(() => api.auth.status());
  const canvas = await phone.page.evaluate(() => api.canvas.create());

  const picture = { name: "boat.png", mimeType: "image/png", buffer: Buffer.from(pngFile(40, 30)) };
  const model = { providerId: claudeProviderId, model: "claude-haiku-5-5" };
  const first = { canvasId: canvas.id, parentId: null, content: "Count to 40", ...model, files: [picture] };
  const { card, text } = await phone.ask(first);
  expect(card).toMatchObject({ status: "done", attachments: [{ name: "boat.png" }] });
  expect(card.assistantMessage).toMatch(/^1 2 3 .* 39 40$/);
  // The joined pieces must be the stored answer, and more than ten of them show that it came bit
  // by bit, not in one go.
  expect([text.join(""), text.length > 10]).toEqual([card.assistantMessage, true]);
  // The title may settle after the answer, so it is awaited before the snapshot; otherwise the
  // comparison after the restart could fail on a late title.
  await expect.poll(() => phone.workspace()).toMatchObject([{ title: "Count to 40" }]);

  const written = await phone.workspace();
  await phone.restart();
  expect(await phone.workspace()).toEqual(written);

  const other = await world.openPhone(kind);
  await other.signIn(email ?? "");
  await expect.poll(() => other.workspace()).toEqual(written);
  const reference = { nodeId: card.id, attachmentId: card.attachments[0]?.id ?? "" };
  // The function runs in the page and sees nothing of this scope, so the reference is handed in as
  // an argument.
  const received = await other.page.evaluate(async (picture) => {
    const file = await fetch(await api.attachment.image(picture));
    return [...new Uint8Array(await file.arrayBuffer())];
  }, reference);
  expect(received).toEqual([...picture.buffer]);

  // The reply hangs under the first phone's card and goes to another provider. Its answer must
  // quote the first question, which shows that the earlier turn was sent along.
  const reply = { providerId: openAiProviderId, model: "gpt-6-luna", canvasId: canvas.id, parentId: card.id };
  await other.ask({ ...reply, content: "What did I ask first?" });
  await expect
    .poll(() => phone.workspace())
    .toMatchObject([{ cards: [card, { assistantMessage: expect.stringMatching(/^> Count to 40$/m) }] }]);
  expect(await phone.workspace()).toEqual(await other.workspace());
  const printed = [...phone.printed, ...other.printed];
  expect(printed.filter((line) => !expectedLines.test(line))).toEqual([]);
});

test("an answer that is stopped keeps all that had come, and lets the phone rest", async () => {
  const phone = await world.openPhone();
  const { page } = phone;
  await phone.signIn("New account");
  const canvasId = await page.evaluate(async () => {
    // The listener outlives this call and waits for the question asked below. It unsubscribes
    // before it cancels, so that later pieces do not cancel a second time.
    const unsubscribe = api.events.onNodeDelta(({ nodeId }) => {
      unsubscribe();
      void api.node.cancel(nodeId);
    });
    return (await api.canvas.create()).id;
  });
  const question = { canvasId, parentId: null, content: "Count to 500" };
  const { card, text } = await phone.ask({ ...question, providerId: openAiProviderId, model: "gpt-6-luna" });
  expect(card).toMatchObject({ status: "cancelled", error: null, assistantMessage: expect.stringMatching(/^1/) });
  // The stored answer may be longer than the pieces seen here, but must begin with them.
  expect(card.assistantMessage.startsWith(text.join(""))).toBe(true);
  await expect.poll(() => page.evaluate(() => window.emulatedPhone.deviceState.backgroundLeases)).toEqual([]);
  await phone.restart();
  expect(await phone.workspace()).toMatchObject([{ cards: [card] }]);
});

test("a plain browser keeps canvases and asks with the user's own key, and says what only the app can do", async () => {
  const browser = await world.openPhone("none");
  const { page } = browser;
  expect(await page.evaluate(() => api.auth.startBrowserLogin(false, "en"))).toEqual({
    ok: false,
    message: "Browser sign-in is available only in the installed mobile app.",
  });
  const canvas = await page.evaluate(() => api.canvas.create());
  const question = { canvasId: canvas.id, parentId: null, content: "Count to 40" };
  const refused = await browser.ask({ ...question, providerId: openAiProviderId, model: "gpt-6-luna" });
  // The refusal lands on the card, and the same question can then go to the user's own provider on
  // the same canvas.
  expect(refused.card).toMatchObject({ status: "error", error: "使用内置模型前请先登录 Mossferry 账号" });

  const own = await page.evaluate(() => {
    const baseUrl = "https://models.mossferry.test/anthropic/v1";
    return api.provider.save({ type: "anthropic", name: "Own", baseUrl, apiKey: "sk", models: ["claude-haiku-5-5"] });
  });
  const { card } = await browser.ask({ ...question, providerId: own.id, model: "claude-haiku-5-5" });
  expect(card).toMatchObject({ status: "done", assistantMessage: expect.stringMatching(/ 39 40$/) });

  const written = await browser.workspace();
  await browser.restart();
  expect(await browser.workspace()).toEqual(written);
  // A browser has no safe place for it.
  expect(await page.evaluate(async () => (await api.provider.list()).at(-1))).toMatchObject({ hasKey: false });
});
