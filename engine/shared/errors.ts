import { type Failure, failureText } from "./failures.ts";

/** For a task that had a time limit and no words of its own. */
export const requestTimedOut = ["Request timed out", "请求超时，请检查网络后重试"] as const satisfies Failure;

export const accountChangedFailure = ["Account changed", "账号已切换"] as const satisfies Failure;

/** The account changed while something was under way for the earlier one. Whoever comes back may go on with it. */
export class AccountChangedError extends Error {
  override readonly name = "AccountChangedError";

  constructor(message = failureText(accountChangedFailure)) {
    super(message);
  }
}

/** The local data may not be bound to the account that asks for it. */
export class SessionBindingRejectedError extends Error {
  override readonly name = "SessionBindingRejectedError";
}

export type SecureStorageOperation = "read" | "write" | "remove" | "keys";

export const secureStorageFailures = {
  read: ["无法读取本机 API Key 安全存储", "Unable to read local API key secure storage"],
  write: ["无法写入本机 API Key 安全存储", "Unable to write local API key secure storage"],
  remove: ["无法清理本机 API Key 安全存储", "Unable to remove local API key secure storage"],
  keys: ["无法枚举本机 API Key 安全存储", "Unable to list local API key secure storage"],
} as const satisfies Readonly<Record<SecureStorageOperation, Failure>>;

const secureStorageCodes = new Set([
  "missingKey",
  "invalidData",
  "osError",
  "unknownError",
  // The bridge's own codes for a plugin that is missing or cannot work now.
  "UNIMPLEMENTED",
  "UNAVAILABLE",
]);

/** A failure of the phone's secure storage, reduced to what may be shown and reported. */
export class SecureStorageError extends Error {
  override readonly name = "SecureStorageError";
  readonly storageOperation: SecureStorageOperation;
  readonly storageCode: string;
  readonly osStatus: number | undefined;

  constructor(operation: SecureStorageOperation, failure: unknown) {
    const code = storageCodeOf(failure);
    const status = code === "osError" ? osStatusOf(failure) : undefined;
    const detail = status === undefined ? code : `${code}; OSStatus=${status}`;
    super(`${failureText(secureStorageFailures[operation])} [${detail}]`, { cause: failure });
    this.storageOperation = operation;
    this.storageCode = code;
    this.osStatus = status;
  }
}

const storageCodeOf = (failure: unknown): string => {
  const code = fieldOf(failure, "code");
  return typeof code === "string" && secureStorageCodes.has(code) ? code : "unknown";
};

const osStatusOf = (failure: unknown): number | undefined => {
  const [, digits] = /^An OS error occurred \((-?\d{1,10})\)$/.exec(String(fieldOf(failure, "message"))) ?? [];
  const status = Number(digits);
  return digits !== undefined && status === (status | 0) ? status : undefined;
};

const fieldOf = (value: unknown, field: "code" | "message"): unknown =>
  typeof value === "object" && value !== null ? (value as Record<string, unknown>)[field] : undefined;

export const createAbortError = (): Error =>
  Object.assign(new Error("The operation was aborted."), { name: "AbortError" });

export const isAbortError = (value: unknown): boolean =>
  value instanceof Error && (value.name === "AbortError" || value.message.includes("aborted"));

export const messageOf = (error: unknown): string => (error instanceof Error ? error.message : String(error));

/** What was attempted, and why it failed, if the error says so. */
export const prefixedError = (error: unknown, prefix: string): string => {
  const message = messageOf(error);
  return message ? `${prefix}：${message}` : prefix;
};
