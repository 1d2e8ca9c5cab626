/*
 * Walks one guarded API through a switch from one account to another. Three calls start under the
 * first account and settle after it has gone, which shows what is dropped, what keeps its own
 * error and what passes.
 */
import { expect, test } from "vitest";
import { createAccountGuardedApi } from "./account-guarded-api.ts";

const apiOf = (owner: string) => {
  const hear = { end: () => undefined };
  return {
    node: {
      owner,
      send: async (text: string) => `${owner}: ${text}`,
      fail: async () => Promise.reject(new Error("No network")),
      on: () => hear.end,
    },
    auth: { switchAccount: async () => `switched by ${owner}` },
  };
};

test("calls and results stay with the account that they were made for", async () => {
  let [shown, revision] = [apiOf("anna"), 0];
  const api = createAccountGuardedApi(
    () => shown,
    () => revision,
  );
  const { node, auth } = api;
  expect(api.node).toBe(node);
  expect([node.owner, await node.send("Hello"), "send" in node, "listen" in node]).toEqual([
    "anna",
    "anna: Hello",
    true,
    false,
  ]);
  const outcomes = Promise.allSettled([node.send("Hello"), node.fail(), auth.switchAccount()]);
  const stop = node.on();

  // The workspace changes a little after the switch has begun.
  revision += 1;
  // The revision alone has changed, and that is enough. The refusal is thrown at once, not
  // returned as a rejected promise.
  expect(() => node.send("Hello")).toThrow("Account changed; previous workspace request discarded");
  shown = apiOf("ben");
  expect(await outcomes).toMatchObject([
    { reason: new Error("Account changed; previous workspace result discarded") },
    { reason: new Error("No network") },
    { value: "switched by anna" },
  ]);
  // A function that a call returned is no promise, so it is handed over unguarded and still works.
  expect(stop).not.toThrow();
  expect(await api.node.send("Hello")).toBe("ben: Hello");
});
