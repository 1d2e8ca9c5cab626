/*
 * Checks how a workspace is tied to an account and what it then offers for upload. The tests go
 * through the repository, with a vault and a storage that can be made to fail. They look at three
 * places: the stored state, the key versions in the vault, and the rows of the sync snapshot.
 * Several run an action twice, once failing and once not, to show that a failed binding can be
 * repeated.
 */
import { expect, test } from "vitest";
import { SessionBindingRejectedError } from "#engine/shared/errors.ts";
import { openRepository } from "../testing/open-repository.ts";
import { sampleCanvas, sampleNode } from "../testing/sample-records.ts";

const request = { type: "openai", name: "Own", models: ["m"], apiKey: "key" } as const;

test("binding makes the keys the user's own and queues everything", async () => {
  const { repository, vault, state, storage } = await openRepository({ canvases: [sampleCanvas()] });
  const { id } = await repository.saveProvider(request);
  // With the queue emptied first, the rows found after binding can only have been queued by the
  // binding.
  await repository.clearPushedRows((await state()).outbox);
  // Nothing resets this before the second attempt, which must succeed, so it may spoil only the
  // first.
  storage.failure = new Error("Disk full");
  await expect(repository.prepareSyncForUser("ada")).rejects.toThrow("Disk full");
  expect(await repository.getProviderConfig(id)).toMatchObject({ apiKey: "key" });

  await repository.prepareSyncForUser("ada");
  // The list must hold exactly one version: neither the key without an owner nor one left by the
  // failed attempt may remain.
  expect(Array.from(vault.versions.values())).toMatchObject([{ apiKey: "key", ownerUserId: "ada" }]);
  const { rows } = await repository.getSyncSnapshot("ada");
  expect(rows.find(({ entry }) => entry.entity === "provider_secrets")).toMatchObject({ row: { api_key: "key" } });
  expect(rows.map(({ entry }) => entry.id)).toContain("canvas");
  await expect(repository.getSyncSnapshot("bob")).rejects.toThrow("同步账号与本机数据绑定不一致");
});

test("a workspace with anything in it takes no other account", async () => {
  const { repository, state } = await openRepository();
  await repository.prepareSyncForUser("ada");
  await repository.setSettings({ defaultProviderId: null, defaultModel: null });
  await repository.setSettings({ theme: "dark" });
  const refusal = await repository.prepareSyncForUser("bob").catch((error: unknown) => error);
  expect(refusal).toBeInstanceOf(SessionBindingRejectedError);
  // Taking bob would have put the settings back to their defaults, so the dark theme shows that
  // the refusal came before any change.
  expect(await repository.boundAccountId()).toBe("ada");
  expect((await state()).settings.theme).toBe("dark");
});

test("a key that cannot be read now holds up neither the others nor the binding for good", async () => {
  const { repository, vault } = await openRepository({ canvases: [sampleCanvas()] });
  await repository.saveProvider(request);
  vault.readable = false;
  const failure = await repository.prepareSyncForUser("ada").catch((error: unknown) => error);
  expect(failure).toBeInstanceOf(Error);
  // The class tells the caller what to do: a rejection is final, while a plain error is worth
  // another try.
  expect(failure).not.toBeInstanceOf(SessionBindingRejectedError);
  vault.readable = true;
  await repository.prepareSyncForUser("ada");
  // The key is unreadable again, but now after the binding, where it may block its own row and no
  // other.
  vault.readable = false;
  const { rows } = await repository.getSyncSnapshot("ada");
  expect(rows.filter(({ blocked }) => blocked).map(({ entry }) => entry.entity)).toEqual(["provider_secrets"]);
  expect(rows.length).toBeGreaterThan(3);
});

test("texts that the cloud would refuse are mended, those of older records on their way", async () => {
  // This card is placed in the state directly and not through `createNode`, so its zero character
  // is still there until the upload row is made.
  const older = sampleNode({ id: "older", userMessage: "a\0b" });
  const { repository } = await openRepository({ canvases: [sampleCanvas()], nodes: [older], boundUserId: "ada" });
  const card = { canvasId: "canvas", parentId: null, userMessage: "half \ud83d", model: "m", providerId: "p" };
  const { id } = await repository.createNode(card);
  await repository.finishNode(id, { assistantMessage: "\0 潮 🌊" });
  const mended = { userMessage: "half \ufffd", assistantMessage: "\ufffd 潮 🌊" };
  expect(await repository.getNode(id)).toMatchObject(mended);
  const { rows } = await repository.getSyncSnapshot("ada");
  expect(rows.find(({ entry }) => entry.id === "older")).toMatchObject({ row: { user_message: "a\ufffdb" } });
});

test("what changes during its upload stays queued", async () => {
  const { repository, state } = await openRepository({ canvases: [sampleCanvas()], boundUserId: "ada" });
  // These entries stand for an upload under way: they are taken before the rename and cleared
  // after it.
  const uploading = (await repository.getSyncSnapshot("ada")).rows.map(({ entry }) => entry);
  await repository.renameCanvas("canvas", "New");
  await repository.clearPushedRows(uploading);
  expect((await state()).outbox.map(({ id }) => id)).toEqual(["canvas"]);
  await repository.deleteCanvas("canvas");
  const deletions = await repository.getQueuedTombstones("ada");
  await repository.clearPushedTombstones(deletions);
  // The deletion leaves the queue but stays on record, so that an older row pulled later cannot
  // bring the canvas back.
  expect((await state()).tombstones).toMatchObject([{ id: "canvas", queued: false }]);
});
