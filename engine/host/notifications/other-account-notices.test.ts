/*
 * Runs OtherAccountNotices against three accounts, of which "me" is the active one, with a test
 * repository for settings and an opener that only records its calls. Notices go in by receive, and
 * what is left is read back by listAccounts, which also drops stale toasts for good. Time stands
 * still under fake timers, so shownAt differs only where a test moves the clock.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { ConversationNotice } from "#engine/notices/conversation-notice.ts";
import { openRepository } from "#engine/store/testing/open-repository.ts";
import { OtherAccountNotices } from "./other-account-notices.ts";

const { repository } = await openRepository();

let accounts: { userId: string; email: string | null; active: boolean }[];
let opened: string[];
let failure: Error | null;
let notices: OtherAccountNotices;

beforeEach(async () => {
  vi.useFakeTimers();
  // The repository outlives each test, and one of them switches notifications off, so both
  // settings are written anew.
  await repository.setSettings({ conversationNotificationsEnabled: true, conversationReadReceipts: { card: true } });
  accounts = [
    { userId: "me", email: "me@example.com", active: true },
    { userId: "work", email: "work@example.com", active: false },
    { userId: "old", email: null, active: false },
  ];
  opened = [];
  failure = null;
  notices = new OtherAccountNotices({
    // The closures read the outer variables at call time, so a test can reassign accounts or
    // failure midway.
    accounts: async () => accounts,
    settings: () => repository.getSettings(),
    open: async (userId, { id }) => {
      if (failure) throw failure;
      opened.push(`${id} of ${userId}`);
    },
  });
});
afterEach(() => vi.useRealTimers());

const notice = (id: string, more: Partial<ConversationNotice> = {}): ConversationNotice => ({
  id,
  nodeId: id,
  canvasId: "canvas",
  kind: "done",
  showToast: true,
  playSound: true,
  ...more,
});

const listed = async () => (await notices.api.listAccounts()).map(({ id, accountLabel }) => `${accountLabel}: ${id}`);

test("toasts of the other accounts show newest first, each in its account's name", async () => {
  let told = 0;
  notices.api.onAccountNotice(() => {
    told += 1;
  });
  await notices.receive("work", notice("a"), 50);
  // Without this step both toasts would share one shownAt, and the stable sort would leave "work"
  // first.
  vi.advanceTimersByTime(1);
  await notices.receive("old", notice("a"), 50);
  // The active account and an unknown one are turned away before anything is stored or told, so
  // told stays at 2.
  await notices.receive("me", notice("b"), 50);
  await notices.receive("gone", notice("b"), 50);
  expect(await listed()).toEqual(["old: a", "work@example.com: a"]);
  expect(told).toBe(2);
});

test("a notice sounds once, also when it shows no toast", async () => {
  const sounds: unknown[] = [];
  const remove = notices.api.onSound((sound) => sounds.push(sound));
  await notices.receive("work", notice("a"), 50);
  await notices.receive("work", notice("a"), 50);
  await notices.receive("work", notice("b", { showToast: false, kind: "error" }), 20);
  await notices.receive("work", notice("c", { playSound: false }), 50);
  remove();
  await notices.receive("work", notice("d"), 50);
  expect(sounds).toEqual([
    { kind: "done", volume: 50 },
    { kind: "error", volume: 20 },
  ]);
  // All three were shown at the same instant, so the sort keeps their order of arrival.
  expect(await listed()).toEqual(["a", "c", "d"].map((id) => `work@example.com: ${id}`));
});

test("a listener that fails silences no other", async () => {
  const logged = vi.spyOn(console, "error").mockReturnValue();
  const heard = vi.fn();
  notices.api.onSound(() => {
    throw new Error("No audio");
  });
  notices.api.onSound(heard);
  await notices.receive("work", notice("a"), 50);
  expect([heard.mock.calls.length, logged.mock.calls.length]).toEqual([1, 1]);
  logged.mockRestore();
});

test("a toast goes when its time is over, its card read or its account no longer another one; a question stays", async () => {
  const question = "work@example.com: question";
  await notices.receive("work", notice("question", { kind: "input", nodeId: "card" }), 50);
  // Shares the read card with the question, yet only this one, of kind done, is dropped.
  await notices.receive("work", notice("read", { nodeId: "card" }), 50);
  await notices.receive("work", notice("late"), 50);
  expect(await listed()).toEqual([question, "work@example.com: late"]);
  vi.advanceTimersByTime(10_000);
  // Arrives after the ten seconds have passed, so it goes because its account is missing and not
  // because of its age.
  await notices.receive("old", notice("a"), 50);
  accounts = accounts.filter(({ userId }) => userId !== "old");
  expect(await listed()).toEqual([question]);
  await repository.setSettings({ conversationNotificationsEnabled: false });
  expect(await listed()).toEqual([]);
});

test("a toast goes when the user acts on it, unless its notice could not be opened", async () => {
  await notices.receive("work", notice("a"), 50);
  await notices.receive("work", notice("b"), 50);
  failure = new Error("No connection");
  await expect(notices.api.actOnAccount("work", "a", true)).rejects.toThrow("No connection");
  // With open false the opener is not called, so the failure set above does not matter.
  await notices.api.actOnAccount("work", "b", false);
  expect(await listed()).toEqual(["work@example.com: a"]);
  failure = null;
  await notices.api.actOnAccount("work", "a", true);
  // The toast is already gone, so this second call opens nothing and opened keeps a single entry.
  await notices.api.actOnAccount("work", "a", true);
  expect(opened).toEqual(["a of work"]);
  expect(await listed()).toEqual([]);
});
