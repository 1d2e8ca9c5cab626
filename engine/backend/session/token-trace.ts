/** Steps on the way to an access token, for the trace of whoever waits for it. */
export type TokenMark =
  | "auth_cache_hit"
  | `auth_${"queue" | "init" | "refresh" | "commit_retry" | "persist"}_${"start" | "ready"}`
  | "auth_refresh_joined"
  | "auth_request_start"
  | "auth_response_headers"
  | "auth_response_body_ready";

export type TokenTrace = (mark: TokenMark) => void;

/** The trace without its failures: a token does not depend on it. */
export const tolerant =
  (trace?: TokenTrace): TokenTrace =>
  (mark) => {
    try {
      trace?.(mark);
    } catch {
      // Only the trace is the poorer for it.
    }
  };
