/*
 * Turns whatever a sync threw into a text for the reader and into a coarse category. Both
 * functions accept any value, and both have a fallback for one that tells nothing.
 */
import { unknownSyncError } from "#engine/language/sync-messages.ts";
import { connectionCode, isConnectionFailure } from "#engine/shared/connection-failure.ts";
import { isPlainObject } from "#engine/shared/plain-data.ts";

/** What a failed sync tells its reader. The response is given when one came. */
export const formatSyncError = (
  error: unknown,
  response?: { readonly status: number; readonly statusText: string },
): string => {
  if (!isPlainObject(error)) return String(error ?? "") || unknownSyncError;
  const status = response && `HTTP ${response.status} ${response.statusText}`.trim();
  // Blank texts go, and so does one the status line already begins with: "HTTP 500" is not said
  // twice.
  const texts = [error.message, error.details, error.hint].filter(
    (text) => typeof text === "string" && text.trim() && !status?.startsWith(text),
  );
  // The code of a failed connection goes before the error's own code.
  const code = connectionCode(error) || (["string", "number"].includes(typeof error.code) && error.code);
  return [status, code && `[${code}]`, [...new Set(texts)].join("\n")].filter(Boolean).join(" ") || unknownSyncError;
};

export type SyncErrorCategory = "auth" | "network" | "unknown";

export const classifySyncError = (error: unknown): SyncErrorCategory => {
  const { status } = isPlainObject(error) ? error : {};
  // Checked before the connection, so a refused login is not taken for a network failure.
  if (status === 401 || status === 403) return "auth";
  return isConnectionFailure(error) ? "network" : "unknown";
};
