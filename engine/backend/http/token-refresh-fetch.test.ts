/*
 * Tests the two duties of the token refresh layer: a time limit that fits the request, and one
 * repetition after a 401. The limits are measured on fake timers with a fetch that never answers.
 * The refusals use a fake server that accepts one token and notes what it was sent.
 */
import { afterEach, beforeEach, describe, expect, test, vi } from "vitest";
import { fetchWithTokenRefresh } from "./token-refresh-fetch.ts";

const base = "https://backend.test/supabase";

describe("the time for a request", () => {
  beforeEach(() => void vi.useFakeTimers());
  afterEach(() => void vi.useRealTimers());

  // Above 524,288 bytes each started 32 KiB of the whole body adds a second: 524,289 bytes make 17
  // steps, so 30 + 17 = 47 s. 4,882,433 bytes make 150 steps and just reach 180 s, where larger
  // bodies stay. `push_devices` is not among the tables measured, so its 2 MiB still get 30 s.
  test.each<[string, string, number, number]>([
    ["GET", "/rest/v1/nodes", 0, 30],
    ["GET", "/rest/v1/nodes?select=id,updated_at,status", 0, 30],
    ["GET", "/rest/v1/nodes?select=*&id=in.(a,b)", 0, 180],
    ["POST", "/rest/v1/nodes", 524_288, 30],
    ["POST", "/rest/v1/nodes", 524_289, 47],
    ["POST", "/rest/v1/nodes", 600_000, 49],
    ["PATCH", "/rest/v1/settings", 2_097_152, 94],
    ["POST", "/rest/v1/nodes", 4_882_433, 180],
    ["POST", "/rest/v1/nodes", 9_000_000, 180],
    ["PATCH", "/rest/v1/push_devices", 2_097_152, 30],
    ["POST", "/storage/v1/object/attachments/user/a.png", 10, 180],
    ["GET", "/storage/v1/object/authenticated/attachments/user/a.png", 0, 180],
    ["HEAD", "/storage/v1/object/attachments/user/a.png", 0, 30],
  ])("%s %s with %i bytes is %i s", async (method, path, bytes, seconds) => {
    // Settles only through the signal, so the moment of failure is the limit itself.
    const hang: typeof fetch = (_, init) =>
      new Promise((_, reject) => init?.signal?.addEventListener("abort", () => reject(init.signal?.reason)));
    let failedAfter = 0;
    const started = Date.now();
    // Each "x" is one byte in UTF-8, so the length equals the size.
    const body = bytes > 0 ? "x".repeat(bytes) : null;
    fetchWithTokenRefresh({ refreshAccessToken: async () => null }, hang)(base + path, { method, body }).catch(() => {
      failedAfter = Date.now() - started;
    });
    // Goes beyond the highest limit of 180 s. The asynchronous form also lets promises settle,
    // which is needed because the timer starts only after the body has been measured.
    await vi.advanceTimersByTimeAsync(200_000);
    expect(failedAfter).toBe(seconds * 1_000);
  });

  test("is not waited for once the answer has been read", async () => {
    const send = fetchWithTokenRefresh({ refreshAccessToken: async () => null }, async () => new Response("answer"));
    const answer = await send(`${base}/rest/v1/nodes`);
    // Headers alone do not stop the clock: the timer runs on until the body has been read.
    expect(vi.getTimerCount()).toBe(1);
    await answer.text();
    expect(vi.getTimerCount()).toBe(0);
  });
});

// The columns after the name are the header given, the renewal, the final status and the tokens
// sent in order. "bearer  old " shows that case and extra spaces do not matter, and "worse" that a
// second 401 is final.
test.each<[string, string | undefined, () => Promise<string | null>, number, readonly (string | null)[]]>([
  ["is repeated with a new token", "bearer  old ", async () => "new", 200, ["bearer  old", "Bearer new"]],
  ["is repeated once only", "Bearer old", async () => "worse", 401, ["Bearer old", "Bearer worse"]],
  ["stays refused without a newer token", "Bearer old", async () => "old", 401, ["Bearer old"]],
  ["stays refused when signed out", "Bearer old", async () => null, 401, ["Bearer old"]],
  ["stays refused when the renewal fails", "Bearer old", () => Promise.reject(new Error()), 401, ["Bearer old"]],
  ["stays refused when it had no token", undefined, async () => "new", 401, [null]],
])("a refused request %s", async (_name, authorization, refreshAccessToken, status, sentTokens) => {
  const sent: { readonly token: string | null; readonly body: string }[] = [];
  const send: typeof fetch = async (input, init) => {
    const request = new Request(input, init);
    const token = request.headers.get("authorization");
    sent.push({ token, body: await request.text() });
    return Response.json("answer", { status: token === "Bearer new" ? 200 : 401 });
  };
  const headers = new Headers({ "content-type": "text/plain", ...(authorization && { authorization }) });
  // The body of a request object can be read once only.
  const request = new Request(`${base}/rest/v1/nodes`, { method: "POST", headers, body: "text" });
  const answer = await fetchWithTokenRefresh({ refreshAccessToken }, send)(request);
  // Reading the JSON also proves that a refused answer which is handed back has not had its body
  // cancelled.
  expect([answer.status, await answer.json()]).toEqual([status, "answer"]);
  expect(sent).toEqual(sentTokens.map((token) => ({ token, body: "text" })));
});
