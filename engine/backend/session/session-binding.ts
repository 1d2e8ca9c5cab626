import { SessionBindingRejectedError } from "#engine/shared/errors.ts";

/** Who is signed in; fails when the session cannot be read. */
export interface SessionReader {
  sessionUserId(): Promise<string | null>;
}

/** The local data, which belongs to one account at most; a `SessionBindingRejectedError` tells that it is another's. */
export interface BindableData {
  prepareSyncForUser(userId: string): Promise<void>;
}

export type BindingFailure =
  | { readonly status: "rejected"; readonly error: SessionBindingRejectedError }
  | { readonly status: "retryable-error"; readonly stage: "session" | "sync"; readonly error: unknown };

export type PreparedBinding =
  { readonly status: "ready"; readonly userId: string } | { readonly status: "signed-out" } | BindingFailure;

export type ValidatedBinding = { readonly status: "valid" | "missing" } | BindingFailure;

/** Binds the local data to the account that is signed in. */
export const prepareSessionBinding = async (sessions: SessionReader, data: BindableData): Promise<PreparedBinding> => {
  let stage: "session" | "sync" = "session";
  try {
    const userId = await sessions.sessionUserId();
    if (!userId) return { status: "signed-out" };
    stage = "sync";
    await data.prepareSyncForUser(userId);
    return { status: "ready", userId };
  } catch (error) {
    if (error instanceof SessionBindingRejectedError) return { status: "rejected", error };
    return { status: "retryable-error", stage, error };
  }
};

/** The same after an account operation, which tells whether it needs somebody to be signed in. */
export const validateSessionBinding = async (
  sessions: SessionReader,
  data: BindableData,
  mode: "none" | "ifPresent" | "required",
): Promise<ValidatedBinding> => {
  if (mode === "none") return { status: "valid" };
  const binding = await prepareSessionBinding(sessions, data);
  if (binding.status === "ready") return { status: "valid" };
  if (binding.status === "signed-out") return { status: mode === "required" ? "missing" : "valid" };
  return binding;
};

export type ClearedSession =
  { readonly status: "not-required" | "cleared" } | { readonly status: "failed"; readonly error: unknown };

/** Signs an account out that the local data does not belong to. */
export const clearRejectedSession = async (
  binding: { readonly status: string },
  signOut: () => Promise<void>,
): Promise<ClearedSession> => {
  if (binding.status !== "rejected") return { status: "not-required" };
  try {
    await signOut();
    return { status: "cleared" };
  } catch (error) {
    return { status: "failed", error };
  }
};
