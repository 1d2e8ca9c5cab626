import type { AuthStatus } from "#engine/backend/session/auth-service.ts";
import { isUpgradeRequiredError, isVersionCheckFailure } from "#engine/language/service-errors.ts";
import { isConnectionFailure } from "#engine/shared/connection-failure.ts";
import { messageOf } from "#engine/shared/errors.ts";

export type AppPhase = "loading" | "workspace" | "sign-in";

export interface AuthStatusPoller {
  /** Joins the request under way. Forced, it forgets what it knew, reports so at once, and asks anew. Never fails. */
  refresh(force?: boolean): Promise<void>;
  /** From now on nothing is asked and nothing reported. */
  dispose(): void;
}

export const appPhase = (status: AuthStatus | null, error: string | null): AppPhase => {
  if (status === null && error === null) return "loading";
  return isSignedIn(status) ? "workspace" : "sign-in";
};

export const isSignedIn = (status: AuthStatus | null): boolean =>
  status?.loggedIn === true && !status.sessionRecoveryPending;

/** Asks who is signed in, so that the newest request wins and neither a bad network nor a busy storage signs out. */
export const createAuthStatusPoller = (
  fetchStatus: () => Promise<AuthStatus>,
  onResult: (status: AuthStatus | null, error?: unknown) => void,
): AuthStatusPoller => {
  let disposed = false;
  let request: Promise<void> | null = null;
  let lastGood: AuthStatus | null = null;

  const ask = (): Promise<void> => {
    const end = (status: AuthStatus | null, error?: unknown): void => {
      if (request !== asked) return;
      request = null;
      lastGood = status;
      onResult(status, error);
    };
    const asked: Promise<void> = Promise.resolve()
      .then(fetchStatus)
      .then(
        (status) => end(withoutRelapse(lastGood, status)),
        (error: unknown) => end(isTransientAuthFailure(error) ? lastGood : null, error),
      );
    return asked;
  };

  return {
    refresh: (force = false) => {
      if (disposed) return Promise.resolve();
      if (request && !force) return request;
      const asked = ask();
      request = asked;
      if (force) {
        lastGood = null;
        onResult(null);
      }
      return asked;
    },
    dispose: () => {
      disposed = true;
      request = null;
    },
  };
};

/** Whoever is at work stays at work while their session is being stored again. */
const withoutRelapse = (previous: AuthStatus | null, status: AuthStatus): AuthStatus =>
  isSignedIn(previous) && status.loggedIn ? { ...status, sessionRecoveryPending: false } : status;

/** Whether the same request may succeed later. */
const isTransientAuthFailure = (error: unknown): boolean => {
  const text = messageOf(error);
  return !isUpgradeRequiredError(text) && (isVersionCheckFailure(text) || isConnectionFailure(error));
};
