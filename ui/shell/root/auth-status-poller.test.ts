/*
 * Checks which phase of the app follows from each result of the sign-in poller, and how its
 * requests overlap. The helper gives the poller a request function whose promises the tests settle
 * by hand, and collects the phase of each report. This lets a test decide the order of answers and
 * compare the whole run of phases at the end.
 */
import { expect, test } from "vitest";
import type { AuthStatus } from "#engine/backend/session/auth-service.ts";
import { nextTask } from "#engine/shared/async.ts";
import { messageOf } from "#engine/shared/errors.ts";
import { type AppPhase, appPhase, createAuthStatusPoller } from "./auth-status-poller.ts";

const signedIn: AuthStatus = {
  loggedIn: true,
  email: "mei@example.com",
  sessionRecoveryPending: false,
  loginPending: false,
  browserLoginAvailable: true,
  localDataBindingConfirmationRequired: false,
};
const recovering: AuthStatus = { ...signedIn, sessionRecoveryPending: true };
const signedOut: AuthStatus = { ...signedIn, loggedIn: false, email: null };

const openPoller = () => {
  const requests: PromiseWithResolvers<AuthStatus>[] = [];
  const phases: AppPhase[] = [];
  const poller = createAuthStatusPoller(
    () => {
      // Each request gets its own promise, kept in the order of asking, so a test can settle an
      // older one after a newer one has begun.
      const request = Promise.withResolvers<AuthStatus>();
      requests.push(request);
      return request.promise;
    },
    (status, error) => phases.push(appPhase(status, error === undefined ? null : messageOf(error))),
  );
  const answer = async (index: number, outcome: AuthStatus | string): Promise<void> => {
    // Gives a refresh started alongside time to make its request, without which there would be
    // nothing at the index. The second wait lets the poller report.
    await nextTask();
    // A string stands for a failure with that message.
    if (typeof outcome === "string") requests[index]?.reject(new Error(outcome));
    else requests[index]?.resolve(outcome);
    await nextTask();
  };
  return { poller, requests, phases, answer };
};

// Each row holds the outcomes in order and the phase expected after each of them.
test.each<[string, readonly (AuthStatus | string)[], readonly AppPhase[]]>([
  ["a session being restored is no sign-in yet", [recovering, signedIn], ["sign-in", "workspace"]],
  ["a signed-in user never falls back to it", [signedIn, recovering, signedOut], ["workspace", "workspace", "sign-in"]],
  ["a bad network keeps the workspace", [signedIn, "Failed to FETCH", "ETIMEDOUT"], Array(3).fill("workspace")],
  ["a bad network opens none", ["Load failed"], ["sign-in"]],
  ["other failures end it for good", [signedIn, "denied", "timeout"], ["workspace", "sign-in", "sign-in"]],
  ["a retired version ends it, whatever else", [signedIn, "timeout: upgrade_required"], ["workspace", "sign-in"]],
])("%s", async (_, outcomes, expected) => {
  const { poller, phases, answer } = openPoller();
  // Both run together, because the refresh waits for a request that only the answer settles.
  for (const [index, outcome] of outcomes.entries()) await Promise.all([poller.refresh(), answer(index, outcome)]);
  expect(phases).toEqual(expected);
});

test("callers join the request under way; a forced one outdates it and forgets the last status", async () => {
  const { poller, requests, phases, answer } = openPoller();
  await Promise.all([poller.refresh(), poller.refresh(), answer(0, signedIn)]);
  expect(requests).toHaveLength(1);

  void poller.refresh();
  void poller.refresh(true);
  // The forced refresh reports loading at once, before any answer has come.
  expect(phases).toEqual(["workspace", "loading"]);
  // This answers the outdated request, so it must add no phase.
  await answer(1, signedIn);
  // The forced request fails with no earlier status to fall back on, hence the sign-in.
  await answer(2, "timeout");
  expect(phases).toEqual(["workspace", "loading", "sign-in"]);
});

test("a disposed poller neither reports nor asks", async () => {
  const { poller, requests, phases, answer } = openPoller();
  void poller.refresh();
  poller.dispose();
  // The refresh must settle without a request of its own, or this would never finish; the late
  // answer to the first request must go unreported.
  await Promise.all([poller.refresh(true), answer(0, signedIn)]);
  expect([requests.length, phases]).toEqual([1, []]);
});
