import { expect, test } from "vitest";
import type { Platform } from "#engine/platform/platform.ts";
import { directBackendUrl, gatewayBackendUrl } from "#engine/shared/build-settings.ts";
import { createNativeFetchAdapter } from "./native-fetch-adapter.ts";
import { uploadProgressHeader } from "./upload-progress.ts";

const json = { "content-type": "application/json; charset=utf-8" };
const rows = `${gatewayBackendUrl}/rest/v1/nodes`;
const object = `${directBackendUrl}/storage/v1/object/attachments/ada/a.png`;

/** Which fetch a request takes and what kind of body it has there. */
const wayOf = async (name: Platform["name"], url: string, init: RequestInit): Promise<string> => {
  // Stays empty if neither fetch is called, which matches no expectation in the table.
  let way = "";
  const taking =
    (fetchName: string): typeof fetch =>
    async (_, sent) => {
      // The progress header is meant for the adapter alone. Were it sent on, " marked" would end
      // the text and the storing row would fail.
      const marked = new Headers(sent?.headers).has(uploadProgressHeader) ? " marked" : "";
      way = `${fetchName} ${sent?.body?.constructor.name ?? "without body"}${marked}`;
      return new Response();
    };
  // A browser platform has no separate web view fetch, so there the adapter goes straight to the
  // page's one and leaves the body as it is.
  const webViewFetch = name === "web" ? null : taking("web view");
  const http = { webViewFetch, webViewXhr: null, interceptedTarget: () => null };
  await createNativeFetchAdapter(gatewayBackendUrl, { name, http }, taking("page"))(url, init);
  return way;
};

// In the storing row `webViewXhr` is null, so the adapter drops the progress header and starts
// over. On phones the three bytes are then wrapped in a `File`; JSON to the same storage stays a
// string.
test.each<[string, string, RequestInit, Record<Platform["name"], string>]>([
  ["reading rows", rows, {}, { android: "page without body", ios: "web view without body", web: "page without body" }],
  [
    "writing rows",
    rows,
    { method: "POST", headers: json, body: "[]" },
    { android: "web view String", ios: "web view String", web: "page String" },
  ],
  [
    "renewing a token",
    `${directBackendUrl}/auth/v1/oauth/token`,
    { method: "POST", body: new URLSearchParams() },
    { android: "page URLSearchParams", ios: "web view URLSearchParams", web: "page URLSearchParams" },
  ],
  [
    "storing bytes, though their progress cannot be shown",
    object,
    { method: "POST", headers: { [uploadProgressHeader]: "unknown" }, body: new Uint8Array(3) },
    { android: "page File", ios: "page File", web: "page Uint8Array" },
  ],
  [
    "asking the file storage",
    `${gatewayBackendUrl}/storage/v1/object/list/attachments`,
    { method: "POST", headers: json, body: "{}" },
    { android: "page String", ios: "page String", web: "page String" },
  ],
  [
    "sending bytes elsewhere",
    "https://elsewhere.test/storage/v1/object/attachments/a",
    { method: "POST", body: new Uint8Array(3) },
    { android: "page Uint8Array", ios: "page Uint8Array", web: "page Uint8Array" },
  ],
])("%s takes the fetch that each platform needs", async (_name, url, init, ways) => {
  // The platform's name is part of the compared value, so that a mismatch tells which platform it
  // belongs to.
  for (const name of ["android", "ios", "web"] as const)
    expect([name, await wayOf(name, url, init)]).toEqual([name, ways[name]]);
});

test("an abort is heard at once, and an answer that still comes is thrown away", async () => {
  const { promise: answer, resolve } = Promise.withResolvers<Response>();
  const http = { webViewFetch: null, webViewXhr: null, interceptedTarget: () => null };
  const send = createNativeFetchAdapter(gatewayBackendUrl, { name: "android", http }, () => answer);
  const caller = new AbortController();
  const call = send(rows, { signal: caller.signal });
  caller.abort("not wanted");
  await expect(call).rejects.toBe("not wanted");
  // The answer arrives only after the call has failed. `cancelled` settles when the adapter
  // cancels the late body; if it did not, this test would hang until its time limit.
  const cancelled = new Promise((cancel) => resolve(new Response(new ReadableStream({ cancel }))));
  expect(await cancelled).toBeUndefined();
});

test("a write that the web view could not send names its request, without the query", async () => {
  const webViewFetch = () => Promise.reject(new TypeError("Load failed"));
  const http = { webViewFetch, webViewXhr: null, interceptedTarget: () => null };
  const send = createNativeFetchAdapter(gatewayBackendUrl, { name: "ios", http });
  // The query `?id=eq.1` must be missing from the message, which is built from origin and pathname
  // only.
  const failure = send(`${rows}?id=eq.1`, { method: "PATCH", headers: json, body: "{}" });
  await expect(failure).rejects.toThrow(new Error(`PATCH ${rows}: Load failed`));
});
