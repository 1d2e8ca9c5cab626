/*
 * Takes each outcome of a binding through the three functions in turn: preparing it, validating it
 * in every mode, and signing out after a rejection. Two small stubs stand for the session and the
 * local data, and throw whatever the row holds.
 */
import { expect, test, vi } from "vitest";
import { SessionBindingRejectedError } from "#engine/shared/errors.ts";
import { clearRejectedSession, prepareSessionBinding, validateSessionBinding } from "./session-binding.ts";

const rejection = new SessionBindingRejectedError("Another's");
const failure = new Error("Disk full");

// The columns are what the session reader returns or throws, what the local data throws, the
// binding expected, and the validation status for "ifPresent" and for "required". Those two differ
// only when nobody is signed in.
test.each([
  ["ada", null, { status: "ready", userId: "ada" }, "valid", "valid"],
  [null, null, { status: "signed-out" }, "valid", "missing"],
  ["ada", rejection, { status: "rejected", error: rejection }, "rejected", "rejected"],
  ["ada", failure, { status: "retryable-error", stage: "sync", error: failure }, "retryable-error", "retryable-error"],
  [
    failure,
    null,
    { status: "retryable-error", stage: "session", error: failure },
    "retryable-error",
    "retryable-error",
  ],
])("binds the data of %s with the outcome %s", async (userId, refusal, prepared, ifPresent, required) => {
  const sessions = {
    sessionUserId: async () => {
      if (userId instanceof Error) throw userId;
      return userId;
    },
  };
  const data = {
    prepareSyncForUser: async () => {
      if (refusal) throw refusal;
    },
  };
  const binding = await prepareSessionBinding(sessions, data);
  expect(binding).toEqual(prepared);
  expect(await validateSessionBinding(sessions, data, "ifPresent")).toMatchObject({ status: ifPresent });
  expect(await validateSessionBinding(sessions, data, "required")).toMatchObject({ status: required });
  // Even the rows whose stubs throw are valid here, because this mode returns before it asks
  // either of them.
  expect(await validateSessionBinding(sessions, data, "none")).toEqual({ status: "valid" });

  const signOut = vi.fn(async () => undefined);
  const isRejected = prepared.status === "rejected";
  expect(await clearRejectedSession(binding, signOut)).toEqual({ status: isRejected ? "cleared" : "not-required" });
  expect(signOut).toHaveBeenCalledTimes(isRejected ? 1 : 0);
});
