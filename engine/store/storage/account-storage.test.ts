/*
 * Checks that each account gets back its own workspace, with SQLite and with IndexedDB, and which
 * database is chosen for it. The storage tests open real test databases and bind them by saving a
 * `boundUserId`; the choice itself is also tested alone, as a plain function.
 */
import "fake-indexeddb/auto";
import { beforeEach, expect, test, vi } from "vitest";
import { openTestDatabases } from "#emulators/phone/testing/open-sqlite.ts";
import { emptyWorkspaceState } from "../records/workspace-state.ts";
import { type AccountStorage, lastAccountKey, openAccountStorage, selectAccountProfile } from "./account-storage.ts";

/**
 * These have the form that `selectAccountProfile` demands: 8, 4, 4, 4 and 12 hexadecimal digits.
 */
const first = "11111111-1111-1111-1111-111111111111";
const second = "22222222-2222-2222-2222-222222222222";
const third = "33333333-3333-3333-3333-333333333333";

const remembered = new Map<string, string>();

beforeEach(() => {
  remembered.clear();
  vi.stubGlobal("localStorage", {
    getItem: (key: string) => remembered.get(key) ?? null,
    setItem: (key: string, value: string) => void remembered.set(key, value),
  });
  // A new factory for each test, so none finds databases of the one before.
  vi.stubGlobal("indexedDB", new IDBFactory());
});

const bind = async ({ storage }: AccountStorage, boundUserId: string): Promise<void> => {
  const state = await storage.load();
  await storage.save(state, { ...state, boundUserId });
};

/**
 * One set of databases per call: opening a name again through the same spy finds what was saved
 * there.
 */
const openSqlite = () => {
  const databases = openTestDatabases();
  return vi.fn((name: string) => databases.open(name));
};

test.each(["sqlite", "indexeddb"] as const)("%s: each account finds its own workspace again", async (kind) => {
  const platform = { openSqlite: kind === "sqlite" ? openSqlite() : null };
  const unbound = await openAccountStorage(platform, first);
  expect(unbound).toMatchObject({ kind, accountId: null });
  await bind(unbound, first);

  // `false` keeps this account from being remembered, so the opening without an account below
  // still leads to the first.
  const other = await openAccountStorage(platform, second, false);
  expect(other.accountId).toBe(second);
  expect(await other.storage.load()).toEqual(emptyWorkspaceState());
  await bind(other, second);
  expect(remembered.get(lastAccountKey)).toBe(first);
  expect((await openAccountStorage(platform)).accountId).toBe(first);

  await openAccountStorage(platform, second);
  const last = await openAccountStorage(platform);
  expect(last.accountId).toBe(second);
  expect((await last.storage.load()).boundUserId).toBe(second);
});

test("names the databases, and refuses one that belongs to another account", async () => {
  const platform = { openSqlite: openSqlite() };
  await bind(await openAccountStorage(platform, first), first);
  // Leaves the second account's database bound to the third, which the next opening must reject.
  await bind(await openAccountStorage(platform, second), third);
  await expect(openAccountStorage(platform, second)).rejects.toThrow("Account profile ownership mismatch");
  // The default database is opened every time to learn its owner, hence the set to drop repeats.
  expect([...new Set(platform.openSqlite.mock.calls.flat())]).toEqual([
    "mossferry",
    "mossferry_account_22222222222222222222222222222222",
  ]);
});

// In the last row the account given wins, so the malformed last one is not even checked.
test.each([
  [null, null, first, null],
  [first, second, null, null],
  [first, second, first, null],
  [null, second, first, second],
  [second, first, first, second],
  [second, "../other", first, second],
])("account %j, last %j, default one bound to %j: opens %j", (account, last, owner, profile) =>
  expect(selectAccountProfile(account, last, owner)).toBe(profile),
);

// The default owner is needed here: with null the function returns before it checks the form.
test("takes no name for an account that is none", () => {
  expect(() => selectAccountProfile("../other", null, first)).toThrow("Invalid account profile");
});
