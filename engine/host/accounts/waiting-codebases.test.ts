/*
 * Reads the same repository again and again on one test phone: an account switch and back must
 * find the first download, while a restart of the app must fetch it anew.
 */
import "fake-indexeddb/auto";
import { afterEach, expect, test, vi } from "vitest";
import { oddArchive } from "#engine/context/codebase/testing/odd-archive.ts";
import { openWorld } from "../testing/open-world.ts";
import { TestPhone } from "./testing/test-phone.ts";

afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
});

const isDownloaded = async (): Promise<boolean> => {
  const { fetch } = globalThis;
  // Answers the two repository requests here and hands the rest to the page's fetch, read at each
  // call because `phone.start()` installs a new one.
  vi.stubGlobal("fetch", async (...[input, init]: Parameters<typeof fetch>) => {
    const address = String(input);
    if (address.endsWith("/tidewater/ferry")) return Response.json({ default_branch: "main" });
    if (address.includes("/zipball/")) return new Response(oddArchive([{ name: "ferry/README.md" }]));
    return await fetch(input, init);
  });
  const { created, errors } = await api.attachment.readOnlineCodebase("https://github.com/tidewater/ferry");
  // `vi.unstubAllGlobals()` would also take away the window, document and storage that the phone
  // has installed.
  vi.stubGlobal("fetch", fetch);
  expect(errors).toEqual([]);
  return created;
};

test("a repository that waits for its message outlasts the start of another account, but not that of the app", async () => {
  const world = await openWorld();
  const phone = new TestPhone(world);
  const [anna, ben] = [await world.backend.auth.accounts.create(), await world.backend.auth.accounts.create()];
  await phone.start();
  await phone.signIn(anna);
  expect(await isDownloaded()).toBe(true);
  await phone.signIn(ben, "add-account");
  await api.auth.switchAccount(anna.id);
  expect(await isDownloaded()).toBe(false);
  await phone.start();
  expect(await isDownloaded()).toBe(true);
  phone.remove();
  await world.network.close();
});
