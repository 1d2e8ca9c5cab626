/*
 * Drives dictation through the API of a whole test phone, with the shared world's network
 * answering every request. One world serves all the tests, while the page, the global fetch and
 * the network faults are set afresh before each. Every test signs in an account of its own, then
 * checks which service was asked, with whose credentials, and how a refusal or a cancellation
 * comes back.
 */
import { afterAll, beforeAll, beforeEach, expect, test, vi } from "vitest";
import { installTestPage } from "#engine/chat/turns/testing/test-page.ts";
import { doubaoProviderId } from "#engine/models/built-in/provider-table.ts";
import { openWorld, type World } from "../testing/open-world.ts";
import { openPhone } from "./testing/open-phone.ts";

let world: World;
beforeAll(async () => {
  world = await openWorld();
});
afterAll(() => world.network.close());
beforeEach(() => {
  installTestPage();
  vi.stubGlobal("fetch", world.network.fetch);
  world.network.faults.clear();
});

const recording = { audio: btoa("speech"), mimeType: "audio/webm" };

test("built-in dictation speaks for the workspace's account, and for nobody else", async () => {
  const person = await world.backend.auth.accounts.create();
  const { api, services } = await openPhone(world, person);
  expect(await api.dictation.transcribe(recording)).toContain("This");
  expect(await api.dictation.connect()).toMatchObject({
    url: "wss://gateway.mossferry.test/supabase/functions/v1/model-proxy/dictation/live",
    authentication: { token: await services.auth.accountAccessToken(person.id) },
  });
  await services.auth.signOut();
  // Both calls need the account's token, so both end in the same sign-in failure once no account
  // is there.
  for (const ask of [api.dictation.connect, () => api.dictation.transcribe(recording)]) {
    await expect(ask()).rejects.toThrow(/^请先登录 Mossferry 账号$/);
  }
});

test("a provider of the user's own is asked with its key, as long as it is switched on", async () => {
  const { api } = await openPhone(world, await world.backend.auth.accounts.create());
  const provider = { type: "openai", name: "Mine", apiKey: "sk-own", models: ["gpt-6-astra"] } as const;
  const { id } = await api.provider.save(provider);
  await api.settings.set({ dictationProviderId: id, dictationModel: "gpt-transcribe" });
  expect(await api.dictation.transcribe(recording)).toContain("This");
  expect(await api.dictation.connect()).toMatchObject({ configure: true });
  // Two entries are expected: one from the transcription, and one from connect, which also asks
  // the provider itself.
  const keys = world.network.faults.received({ host: "api.openai.com" }).map(({ headers }) => headers.authorization);
  expect(keys).toEqual(["Bearer sk-own", "Bearer sk-own"]);

  await api.provider.save({ ...provider, id, enabled: false });
  // Three ways to have no usable provider: one switched off, a built-in one that serves chats
  // alone, and an id that nothing is stored under. They all end in the same message.
  for (const dictationProviderId of [id, doubaoProviderId, "gone"]) {
    await api.settings.set({ dictationProviderId });
    await expect(api.dictation.transcribe(recording)).rejects.toThrow("Configure a supported speech API provider");
  }
});

test("a cancelled transcription is not waited for", async () => {
  const { api } = await openPhone(world, await world.backend.auth.accounts.create());
  // Resolves when the request has reached the network. Aborting earlier would only cover the steps
  // before it, such as loading the code and reading the settings.
  const { promise: asked, resolve: noteRequest } = Promise.withResolvers<void>();
  const neverAnswer = () => {
    noteRequest();
    // This promise never settles, so only the abort can end the transcription.
    return new Promise(() => undefined);
  };
  world.network.faults.add({ match: { path: "/model-proxy/dictation" }, before: neverAnswer });
  const cancelled = new AbortController();
  const outcome = api.dictation.transcribe(recording, cancelled.signal);
  await asked;
  cancelled.abort(new Error("No longer wanted"));
  await expect(outcome).rejects.toThrow("No longer wanted");
});
