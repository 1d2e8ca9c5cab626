/*
 * Feeds tables of errors to the two functions that explain a failed sync. The first table checks
 * the text shown to a reader, the second the category that decides how failures are treated.
 */
import { expect, test } from "vitest";
import { SecureStorageError } from "#engine/shared/errors.ts";
import { classifySyncError, formatSyncError } from "./sync-errors.ts";

// Row one drops the details that repeat the message and the blank hint. In row two the empty
// status text leaves "HTTP 500 ", which is trimmed.
test.each([
  [
    { message: "a", details: "a", hint: " ", code: "23505" },
    { status: 409, statusText: "Conflict" },
    "HTTP 409 Conflict [23505] a",
  ],
  [{ message: "a", details: "b", hint: "c" }, { status: 500, statusText: "" }, "HTTP 500 a\nb\nc"],
  [new Error("a", { cause: { code: "ECONNRESET" } }), undefined, "[ECONNRESET] a"],
  [{}, undefined, "未知同步错误 / Unknown sync error"],
  [null, undefined, "未知同步错误 / Unknown sync error"],
  ["x", undefined, "x"],
])("%o reads %s", (error, response, text) => {
  expect(formatSyncError(error, response)).toBe(text);
});

// In the first row the status 401 outweighs a message that reads like a lost connection.
test.each([
  [Object.assign(new Error("Failed to fetch"), { status: 401 }), "auth"],
  [new Error("拉取 nodes 失败：TypeError: Load failed"), "network"],
  [new SecureStorageError("read", null), "unknown"],
  [undefined, "unknown"],
])("%o is of the kind %s", (error, category) => {
  expect(classifySyncError(error)).toBe(category);
});
