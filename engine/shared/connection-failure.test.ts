import { expect, test } from "vitest";
import { connectionCode, isConnectionFailure } from "./connection-failure.ts";

const failed = (message: string, more: object = {}) => Object.assign(new Error(message), more);

test.each([
  ["Chromium", "TypeError: Failed to fetch"],
  ["Chromium, in the middle of an answer", "network error"],
  ["WebKit", "Error: POST https://backend.test/rest/v1/rpc/sync_revisions: Load failed"],
  ["iOS", "The Internet connection appears to be offline."],
  ["iOS", "The network connection was lost."],
  ["iOS in Chinese", "似乎已断开与互联网的连接。"],
  ["Android", 'Unable to resolve host "backend.test": No address associated with hostname'],
  ["Android", "Failed to connect to backend.test/203.0.113.7:443"],
  ["Firefox", "NetworkError when attempting to fetch resource."],
  ["a sign-in that cannot be renewed", "OAuthSessionRefreshError: Unable to reach the OAuth token endpoint"],
  ["a step of a sync", "拉取变化的 nodes 失败：TimeoutError: Request timeout"],
])("%s says “%s” of a lost connection", (_, text) => {
  expect([isConnectionFailure(text), isConnectionFailure(failed(text))]).toEqual([true, true]);
});

test.each([
  "permission denied for table",
  "附件上传失败 / Attachment upload failed: Too large",
  "Image download failed",
  "fatal: unable to access 'https://code.test/': Failed to connect to code.test port 443",
  "AbortError: signal is aborted without reason",
  null,
])("“%s” is none", (text) => {
  expect(isConnectionFailure(text)).toBe(false);
});

test("it is found behind other errors, but not for ever", () => {
  const behind = (depth: number): unknown =>
    depth === 0 ? { code: "ETIMEDOUT" } : { code: "X", cause: behind(depth - 1) };
  expect([4, 5].map((depth) => connectionCode(behind(depth)))).toEqual(["ETIMEDOUT", ""]);
  expect([4, 5].map((depth) => isConnectionFailure(behind(depth)))).toEqual([true, false]);
  expect(isConnectionFailure(failed("x", { originalError: new DOMException("x", "TimeoutError") }))).toBe(true);
  const circle = failed("a");
  circle.cause = circle;
  expect(connectionCode(circle)).toBe("");
});
