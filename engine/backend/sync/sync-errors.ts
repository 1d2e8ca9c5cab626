import { unknownSyncError } from "#engine/language/sync-messages.ts";
import { isPlainObject } from "#engine/shared/plain-data.ts";

/** What a failed sync tells its reader. The response is given when one came. */
export const formatSyncError = (
  error: unknown,
  response?: { readonly status: number; readonly statusText: string },
): string => {
  if (!isPlainObject(error)) return String(error ?? "") || unknownSyncError;
  const status = response && `HTTP ${response.status} ${response.statusText}`.trim();
  const texts = [error.message, error.details, error.hint].filter((text) => typeof text === "string" && text.trim());
  const code = networkErrorCode(error) || (["string", "number"].includes(typeof error.code) && error.code);
  return [status, code && `[${code}]`, [...new Set(texts)].join("\n")].filter(Boolean).join(" ") || unknownSyncError;
};

const networkErrorCodes: ReadonlySet<unknown> = new Set([
  "UND_ERR_SOCKET",
  "UND_ERR_CONNECT_TIMEOUT",
  "UND_ERR_HEADERS_TIMEOUT",
  "UND_ERR_BODY_TIMEOUT",
  "ECONNRESET",
  "ECONNREFUSED",
  "ETIMEDOUT",
  "ENOTFOUND",
  "EAI_AGAIN",
]);

/** The code with which the connection broke, from the error or what caused it; "" for none. */
export const networkErrorCode = (error: unknown): string => {
  // Causes may go round in a circle; five are enough to find the connection's own.
  for (let level = 0, cause = error; level < 5 && isPlainObject(cause); level += 1, cause = cause.cause) {
    if (networkErrorCodes.has(cause.code)) return String(cause.code);
  }
  return "";
};

export type SyncErrorCategory = "auth" | "network" | "unknown";

export const classifySyncError = (error: unknown): SyncErrorCategory => {
  const { status, name, message } = isPlainObject(error) ? error : {};
  if (status === 401 || status === 403) return "auth";
  const speaksOfNetwork = /terminated|timeout|network|fetch|connection|连接|超时/i.test(`${name} ${message}`);
  return speaksOfNetwork || networkErrorCode(error) ? "network" : "unknown";
};
