/*
 * Uses the workspace API as the interface does, on test phones that share one world of backend and
 * network. A test that needs a second device opens another phone for the same person, so whatever
 * appears there must have travelled through the backend. Much of the work goes on after a call has
 * returned, which is why many expectations are retried with waitFor. Network faults hold back or
 * replace single answers, and are cleared before each test.
 */
import { resolveObjectURL } from "node:buffer";
import { inspect } from "node:util";
import { afterAll, beforeAll, beforeEach, expect, test, vi } from "vitest";
import { installTestPage } from "#engine/chat/turns/testing/test-page.ts";
import type { PickedAttachment } from "#engine/context/attachments/attachment-store.ts";
import { pdfFile, pngFile } from "#engine/context/attachments/testing/sample-files.ts";
import { doubaoProviderId } from "#engine/models/built-in/provider-table.ts";
import { claudeCodeProviderId, codexAgentProviderId, newId } from "#engine/shared/identifiers.ts";
import { sampleCanvas, sampleNode } from "#engine/store/testing/sample-records.ts";
import { openWorld, type World } from "../testing/open-world.ts";
import { openPhone } from "./testing/open-phone.ts";

let world: World;
beforeAll(async () => {
  world = await openWorld();
});
afterAll(() => world.network.close());
beforeEach(() => {
  installTestPage().setHidden(true);
  vi.stubGlobal("fetch", world.network.fetch);
  world.network.faults.clear();
});

/**
 * The key is easy to recognise, so that the last test can search for it in everything the API
 * returns.
 */
const ownProvider = {
  type: "openai-compatible",
  name: "Mine",
  baseUrl: "https://models.mossferry.test/moonshot/v1",
  apiKey: "sk-never-to-be-seen",
  models: ["kimi-k3.1-pro"],
} as const;

/**
 * The size is taken from the data and the id is new each time, so a test states only what matters
 * to it.
 */
const picked = (file: Omit<PickedAttachment, "id" | "size" | "source">): PickedAttachment => ({
  ...file,
  id: newId(),
  size: file.data.length,
  source: "memory",
});

test("a message is on the account's other phones before its answer comes", async () => {
  const person = await world.backend.auth.accounts.create();
  const { api, permissionRequests } = await openPhone(world, person);
  const canvas = await api.canvas.create("Boats");
  const model = "openai/gpt-6-luna";
  const baseUrl = "https://models.mossferry.test/openrouter/api/v1";
  const { id: providerId } = await api.provider.save({ ...ownProvider, baseUrl, models: [model] });
  const ends: string[] = [];
  api.events.onNodeDone(({ nodeId }) => ends.push(nodeId));

  const { promise: untilReady, resolve: answer } = Promise.withResolvers<void>();
  // The model's answer is held back until answer is called. Everything before that call happens
  // while the card is still unanswered.
  world.network.faults.add({ match: { path: "/chat/completions" }, before: () => untilReady });
  const photo = picked({ name: "boat.png", mediaType: "image/png", kind: "image", data: pngFile() });
  const paper = picked({ name: "boat.pdf", mediaType: "application/pdf", kind: "pdf", data: pdfFile(40) });
  const { nodeId } = await api.node.send({
    canvasId: canvas.id,
    parentId: null,
    content: "What is this?",
    providerId,
    model,
    attachments: [photo, paper],
  });
  // One message sent means one request for permission, although nobody has touched the
  // notification setting.
  expect(permissionRequests()).toBe(1);

  // The second phone starts with a new, empty IndexedDB, so it cannot find the picture in the
  // files of the first.
  const { api: other } = await openPhone(world, person);
  // Rejects until the card and its picture have arrived, and waitFor tries again after each
  // rejection.
  const address = await vi.waitFor(() => other.attachment.image({ nodeId, attachmentId: photo.id }));
  const shown = resolveObjectURL(address);
  // Compares the bytes as well as the type. If the address led nowhere, the fallback would make
  // this a plain mismatch.
  expect([shown?.type, new Uint8Array((await shown?.arrayBuffer()) ?? [])]).toEqual(["image/png", photo.data]);
  // The paper does belong to the card, but it is no image. The next line asks for an id that no
  // attachment has.
  await expect(other.attachment.image({ nodeId, attachmentId: paper.id })).rejects.toThrow("Image unavailable");
  await expect(other.attachment.open({ nodeId, attachmentId: newId() })).rejects.toThrow("Attachment unavailable");

  // Still empty, which proves that the picture travelled before the answer was complete.
  expect(ends).toEqual([]);
  answer();
  await vi.waitFor(() => expect(ends).toEqual([nodeId]));
});

test("a deletion reaches the cloud before the next look at it, which may be hours away", async () => {
  const person = await world.backend.auth.accounts.create();
  const { api } = await openPhone(world, person, { canvases: [sampleCanvas()], nodes: [sampleNode()] });
  // Brings the stored canvas and card to the cloud first, so that there is something to delete
  // there.
  expect(await api.sync.now()).toMatchObject({ error: null });
  // Staging and deleting are given the same token.
  const token = newId();
  await api.node.stageSubtreeDelete("card", token);
  await api.node.deleteSubtree("card", token);
  const deleted = (path: string) => world.network.faults.received({ method: "DELETE", path }).length;
  // No further sync is asked for, so the deletion itself must have caused these requests. The
  // counts are exact: a request sent twice would fail here as well.
  await vi.waitFor(() => expect([deleted("/nodes"), deleted("/canvases")]).toEqual([1, 1]));
});

test("no message for an agent reaches a model", async () => {
  const person = await world.backend.auth.accounts.create();
  const agentCard = sampleNode({ providerId: codexAgentProviderId, status: "streaming" });
  const { api } = await openPhone(world, person, { canvases: [sampleCanvas()], nodes: [agentCard] });
  const { id: providerId } = await api.provider.save(ownProvider);
  const message = { canvasId: "canvas", parentId: null, content: "Hello", providerId, model: "kimi-k3.1-pro" };
  // Each case is spread over a message that would otherwise be valid, so the agent part alone
  // causes the refusal. The first keeps the ordinary provider and names the agent only in its
  // execution.
  for (const forAgent of [
    { execution: { type: "codex" } },
    { providerId: codexAgentProviderId },
    { providerId: claudeCodeProviderId },
  ] as const) {
    await expect(api.node.send({ ...message, ...forAgent })).rejects.toThrow("Agent");
  }
  await expect(api.node.cancel(agentCard.id)).rejects.toThrow("Stop unconfirmed");
  // Only the card stored at the start is left: none of the refused messages left one behind.
  expect(await api.node.tree("canvas")).toHaveLength(1);
});

test("what was read is known on the account's other phones without a whole sync", async () => {
  const person = await world.backend.auth.accounts.create();
  // The canvas is known to the first phone alone and serves as a marker for a whole sync.
  const stored = { canvases: [sampleCanvas()] };
  const { api, permissionRequests } = await openPhone(world, person, stored);
  await api.settings.set({ conversationReadReceipts: { card: { read: true, at: 5 } } });
  const { api: other } = await openPhone(world, person);
  // Setting receipts does not wait for them to be sent, so the other phone syncs again until they
  // are there.
  await vi.waitFor(async () => {
    await other.sync.now();
    expect((await other.settings.get()).conversationReadReceipts).toMatchObject({ card: { read: true } });
  });
  // Had the first phone run a whole sync, its canvas would have arrived here together with the
  // receipts.
  expect(await other.canvas.list()).toEqual([]);

  // Switching notifications off must not ask for permission; only a true value does.
  await api.settings.set({ conversationNotificationsEnabled: false });
  expect(permissionRequests()).toBe(0);
  await api.settings.set({ conversationNotificationsEnabled: true });
  // The settings call returns without waiting for the permission request, hence the retry.
  await vi.waitFor(() => expect(permissionRequests()).toBe(1));
});

test("a provider says whether it answers, and why not", async () => {
  const person = await world.backend.auth.accounts.create();
  const { api, services } = await openPhone(world, person);
  const { id } = await api.provider.save(ownProvider);
  // Failures come back as a result with a message, not as a rejection. A blank model id is caught
  // in the same way.
  expect(await api.provider.test("gone", "any")).toEqual({ ok: false, message: "Provider 不存在或未启用" });
  expect(await api.provider.test(id, " ")).toEqual({ ok: false, message: "请先填写至少一个模型 ID" });
  expect(await api.provider.test(id, "kimi-k3.1-pro")).toMatchObject({ ok: true });
  expect(await api.provider.test(doubaoProviderId, "doubao-seed-2-1-pro")).toMatchObject({ ok: true });
  // The same built-in model that just answered now fails, because it depends on the account and
  // not on a key of the user.
  await services.auth.signOut();
  expect(await api.provider.test(doubaoProviderId, "doubao-seed-2-1-pro")).toEqual({
    ok: false,
    message: "内置模型认证失败：使用内置模型前请先登录 Mossferry 账号",
  });
});

test("no key and no token ever comes out", async () => {
  const person = await world.backend.auth.accounts.create();
  const { api, session, openedPages } = await openPhone(world, person);
  const saved = await api.provider.save(ownProvider);
  // The provider's refusal repeats the key in its text, which would leak if the message were
  // passed on unchanged.
  const refusal = { error: { message: `Incorrect API key provided: ${ownProvider.apiKey}` } };
  world.network.faults.add({ match: { path: "/chat/completions" }, response: { status: 401, body: refusal } });
  const failures: object[] = [];
  api.events.onNodeError((event) => failures.push(event));
  const { id: canvasId } = await api.canvas.create();
  const message = { canvasId, parentId: null, content: "Hello", providerId: saved.id, model: "kimi-k3.1-pro" };
  await api.node.send(message);
  await vi.waitFor(() => expect(failures).toHaveLength(1));
  // Gathers what the API hands out: the failure event, the stored cards, provider results,
  // settings, account data and the sign-in answer. One save passes null for the key, to cover that
  // path too.
  const told = [
    failures,
    await api.node.tree(canvasId),
    saved,
    await api.provider.save({ ...saved, ...ownProvider, apiKey: null }),
    await api.provider.test(saved.id, "kimi-k3.1-pro"),
    await api.provider.refreshOnStartup(),
    await api.settings.get(),
    await api.auth.status(),
    await api.auth.accounts(),
    await api.auth.budget(),
    await api.sync.now(),
    await api.auth.startBrowserLogin(false, "en", "add-account"),
  ];
  expect(told.at(-1)).toEqual({ ok: true, message: "Sign-in page opened in your browser." });
  expect(openedPages).toEqual([expect.stringContaining("mode=add-account")]);
  // By default inspect cuts off deep objects, long arrays and long strings, and a secret in the
  // part cut off would go unnoticed.
  const text = inspect(told, { depth: null, maxArrayLength: null, maxStringLength: null });
  const { access_token, refresh_token } = JSON.parse(session);
  // Shows that the text really holds the provider's data. Without this, the absence of secrets
  // would prove little.
  expect(text).toContain("Mine");
  for (const secret of [ownProvider.apiKey, access_token, refresh_token]) expect(text).not.toContain(secret);
});
