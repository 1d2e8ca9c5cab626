/*
 * Sorts a thrown value into one of four reasons, first by its message or error name, then as a
 * network failure.
 */
import { isConnectionFailure } from "#engine/shared/connection-failure.ts";
import { messageOf } from "#engine/shared/errors.ts";
import type { NodeMediaStatusEvent } from "#engine/shared/event-hub.ts";

/** What the user is told of a search for pictures that failed. */
export const mediaFailureReason = (error: unknown): NonNullable<NodeMediaStatusEvent["reason"]> => {
  const message = messageOf(error);
  const isLimit = error instanceof Error && error.name === "OpenverseRateLimitError";
  // Timeout is tested first, so a message that names both a timeout and 429 is told as timeout.
  if (/timeout/i.test(message)) return "timeout";
  if (isLimit || /rate limit|\b429\b/i.test(message)) return "rate_limited";
  return error instanceof TypeError || isConnectionFailure(error) ? "network" : "unknown";
};
