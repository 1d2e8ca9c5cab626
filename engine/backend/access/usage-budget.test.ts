/*
 * Fetches the usage allowance of an account from an emulated backend and checks what is accepted
 * and what is refused. One real account is opened for all the tests, and its token goes with every
 * request, while the user id that the account reports can be scripted to change midway. Bad
 * answers are put in place of the backend's own for one request at a time.
 */
import { afterAll, beforeAll, expect, test } from "vitest";
import { createBackend, type EmulatedBackend } from "#emulators/backend/backend-host.ts";
import { createNetwork, type InProcessNetwork } from "#emulators/network/in-process-network.ts";
import { backendBaseUrl } from "#engine/shared/build-settings.ts";
import { fetchUsageBudget } from "./usage-budget.ts";

let backend: EmulatedBackend;
let network: InProcessNetwork;
let userId: string;
let token: string;
beforeAll(async () => {
  backend = await createBackend();
  network = createNetwork([backend]);
  const account = await backend.auth.accounts.create();
  userId = account.id;
  token = (await backend.auth.openSession(account)).access_token;
});
afterAll(() => network.close());

/** The ids that the account gives when asked, one after the other; the last one stays. */
const fetchAs = (...ids: readonly (string | null)[]) => {
  // A copy that is used up call by call: with userId and "other", the first call gives userId and
  // each later one "other".
  const left = [...ids];
  const account = {
    userId: async () => (left.length > 1 ? left.shift() : left[0]) ?? null,
    accessToken: async () => token,
  };
  return fetchUsageBudget(`${backendBaseUrl}/`, account, network.fetch);
};

test("the allowance of the signed-in account", async () => {
  backend.models.budgets.set(userId, { usedMicro: 7, unlimited: true });
  expect(await fetchAs(userId)).toMatchObject({ userId, usedMicro: 7, unlimited: true });
});

test("nobody sees another's allowance when the account changes meanwhile", async () => {
  await expect(fetchAs(null)).rejects.toThrow("Sign in to view usage");
  await expect(fetchAs(userId, "other")).rejects.toThrow("Account changed");
  // The change comes at the third call for the id, so a check made only before the request would
  // miss it.
  await expect(fetchAs(userId, userId, "other")).rejects.toThrow("Account changed");
  // The id stays the same here, but the token belongs to the account of userId, so the answer is
  // for somebody else.
  await expect(fetchAs("other")).rejects.toThrow("Account changed");
});

/**
 * The rows below change or add one field each, so that each stands for one kind of bad amount.
 */
const amounts = { limitMicro: 100, usedMicro: 0, reservedMicro: 0, adjustmentMicro: -5 };

test.each<[number, object, string]>([
  [404, {}, "Usage service not deployed"],
  [500, {}, "Usage unavailable"],
  [200, { ...amounts, limitMicro: 0 }, "Invalid usage amounts"],
  [200, { ...amounts, usedMicro: 0.5 }, "Invalid usage amounts"],
  [200, { ...amounts, reservedMicro: -1 }, "Invalid usage amounts"],
  [200, { ...amounts, adjustmentMicro: "5" }, "Invalid usage amounts"],
  [200, { ...amounts, unlimited: null }, "Invalid usage amounts"],
])("an answer %i %j fails", async (status, body, message) => {
  // The answer carries the right userId, so that it is not refused as one for another account.
  network.faults.add({ match: { path: "/budget" }, times: 1, response: { status, body: { userId, ...body } } });
  await expect(fetchAs(userId)).rejects.toThrow(message);
});

test("a page in place of the answer is not quoted", async () => {
  network.faults.add({ match: { path: "/budget" }, times: 1, response: { status: 200, body: "<h1>Hotel Wi-Fi</h1>" } });
  await expect(fetchAs(userId)).rejects.toThrow("Usage unavailable");
});
