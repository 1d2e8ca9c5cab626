import { expect, test } from "vitest";
import { SecureStorageError } from "./errors.ts";

test.each([
  ["a known code", { code: "invalidData" }, "[invalidData]"],
  [
    "the status of the system",
    { code: "osError", message: "An OS error occurred (-34018)" },
    "[osError; OSStatus=-34018]",
  ],
  ["a status beyond 32 bits", { code: "osError", message: "An OS error occurred (4294967296)" }, "[osError]"],
  ["another message", { code: "osError", message: "key provider_1: An OS error occurred (5)" }, "[osError]"],
  ["a code from elsewhere", { code: "sk-secret" }, "[unknown]"],
  ["no error at all", undefined, "[unknown]"],
])("a storage failure tells %s and nothing else", (_, failure, detail) => {
  const error = new SecureStorageError("write", failure);
  expect(error.message).toBe(`无法写入本机 API Key 安全存储 ${detail}`);
  expect(error.cause).toBe(failure);
});
