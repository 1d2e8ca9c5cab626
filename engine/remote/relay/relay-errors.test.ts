/*
 * Checks how `isRetryableUpload` weighs a storage status against signs of a broken connection.
 */
import { expect, test } from "vitest";
import { isRetryableUpload } from "./relay-errors.ts";

const failed = (message: string, more: object = {}) => Object.assign(new Error(message), more);

test("an upload is repeated when the way or the storage was busy, not when it was refused or called off", () => {
  // "SlowDown" is no number, so 503 decides. The last two have no status and are judged by the
  // error they wrap.
  for (const passing of [
    failed("Internal error", { statusCode: "500" }),
    failed("Busy", { statusCode: "SlowDown", status: 503 }),
    failed("Attachment upload timed out", { originalError: new DOMException("x", "TimeoutError") }),
    failed("Storage", { originalError: failed("Load failed") }),
  ]) {
    expect(isRetryableUpload(passing), passing.message).toBe(true);
  }
  // The 413 outranks both the 400 and a message that sounds like a lost connection.
  for (const final of [
    failed("fetch failed", { statusCode: "413", status: 400 }),
    failed("Duplicate", { statusCode: "Duplicate", status: 400 }),
    failed("Upload", { name: "AbortError" }),
  ]) {
    expect(isRetryableUpload(final), final.message).toBe(false);
  }
});
