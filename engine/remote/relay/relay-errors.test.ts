import { expect, test } from "vitest";
import { isInterruption, isRetryableUpload } from "./relay-errors.ts";

const failed = (message: string, more: object = {}) => Object.assign(new Error(message), more);

test("whatever a phone or browser calls a broken connection is no refusal", () => {
  for (const message of [
    "Load failed",
    "TypeError: Load failed",
    "GET https://backend.test/rest/v1/remote_agent_commands: Load failed",
    "The Internet connection appears to be offline.",
    "The network connection was lost.",
    "TypeError: fetch failed",
    'Unable to resolve host "backend.test": No address associated with hostname',
    "AbortError: signal is aborted without reason",
  ]) {
    expect(isInterruption({ message, code: "" }), message).toBe(true);
  }
  expect(isInterruption(failed("x", { cause: { code: "ECONNRESET" } }))).toBe(true);
  expect(isInterruption(failed("x", { name: "TimeoutError" }))).toBe(true);
  for (const refusal of [
    failed("permission denied for table"),
    failed("x", { code: "econnreset" }),
    "Load failed",
    null,
  ]) {
    expect(isInterruption(refusal), String(refusal)).toBe(false);
  }
});

test("an upload is repeated when the way or the storage was busy, not when it was refused or called off", () => {
  for (const passing of [
    failed("Internal error", { statusCode: "500" }),
    failed("Busy", { statusCode: "SlowDown", status: 503 }),
    failed("Attachment upload timed out"),
    failed("Storage", { originalError: failed("Load failed") }),
  ]) {
    expect(isRetryableUpload(passing), passing.message).toBe(true);
  }
  for (const final of [
    failed("fetch failed", { statusCode: "413", status: 400 }),
    failed("Duplicate", { statusCode: "Duplicate", status: 400 }),
    failed("Upload", { name: "AbortError" }),
  ]) {
    expect(isRetryableUpload(final), final.message).toBe(false);
  }
});
