/*
 * Sends requests through the diagnostics layer with a fake fetch and a fake clock, then compares
 * the records it writes. `traced` collects those records and returns them with the outcome,
 * whether that is a response or an error. The last table tests the redaction of paths by itself,
 * without a request.
 */
import { expect, test } from "vitest";
import { directBackendUrl, gatewayBackendUrl } from "#engine/shared/build-settings.ts";
import { SecureStorageError } from "#engine/shared/errors.ts";
import {
  fetchWithRequestDiagnostics,
  nextTraceId,
  type RequestTrace,
  redactRequestPath,
} from "./request-diagnostics.ts";

const traced = async (send: typeof fetch, url: string, init?: RequestInit) => {
  const traces: RequestTrace[] = [];
  let time = 0;
  // Each reading adds 10.4 ms. The first sets the start at 10.4, the record at 20.8 shows 10, and
  // the one at 31.2 shows 20.8 rounded to 21.
  const clock = () => (time += 10.4);
  const outcome = await fetchWithRequestDiagnostics(
    send,
    (trace) => traces.push(trace),
    clock,
  )(url, init).catch((e) => e);
  return { outcome, traces };
};

test("an answered request leaves two records, without its query", async () => {
  const answer = new Response(null, { status: 204 });
  // This call uses up one number, so the request gets the next. The check at the end proves that
  // both its records together took just one.
  const id = nextTraceId() + 1;
  const { outcome, traces } = await traced(async () => answer, `${gatewayBackendUrl}/rest/v1/nodes?id=eq.1`, {
    method: "PATCH",
  });
  expect(outcome).toBe(answer);
  const request = { kind: "request", id, route: "gateway", path: "/rest/v1/nodes", method: "PATCH" };
  expect(traces).toEqual([
    { ...request, event: "start", elapsedMs: 10 },
    { ...request, event: "headers", elapsedMs: 21, status: 204 },
  ]);
  expect(nextTraceId()).toBe(id + 1);
});

test.each<[unknown, object]>([
  [new DOMException("late", "TimeoutError"), { error: "TimeoutError" }],
  [new RangeError("odd"), { error: "Error" }],
  ["a text", { error: "Error" }],
  [
    new SecureStorageError("read", { code: "osError", message: "An OS error occurred (-34018)" }),
    { error: "Error", storageOperation: "read", storageCode: "osError", osStatus: -34018 },
  ],
])("a failure is passed on as it came, and told by its kind: %s", async (error, fields) => {
  // The known methods are in capitals and compared exactly, so "patch" is recorded as "other".
  const { outcome, traces } = await traced(() => Promise.reject(error), `${directBackendUrl}/a`, { method: "patch" });
  expect(outcome).toBe(error);
  const { event, route, method, elapsedMs, ...rest } = traces[1] ?? {};
  expect([event, route, method, elapsedMs]).toEqual(["failed", "direct", "other", 21]);
  // A partial match, because `rest` still holds the kind, id and path.
  expect(rest).toMatchObject(fields);
});

// A path is kept only if the whole of it is on the list: `/rest/v1/nodes` passes, but one more
// segment, as in `/rest/v1/nodes/ada`, hides it.
test.each([
  [`${gatewayBackendUrl}/rest/v1/nodes?select=*`, "/rest/v1/nodes"],
  [`${directBackendUrl}/auth/v1/token?grant_type=refresh_token`, "/auth/v1/token"],
  [`${gatewayBackendUrl}/storage/v1/object/attachments/ada/letter.pdf`, "/storage/v1/[redacted]"],
  [`${gatewayBackendUrl}/functions/v1/model-proxy/budget`, "/[redacted]"],
  [`${directBackendUrl}/rest/v1/nodes/ada`, "/[redacted]"],
])("%s is recorded as %s", (url, path) => expect(redactRequestPath(new URL(url))).toBe(path));
