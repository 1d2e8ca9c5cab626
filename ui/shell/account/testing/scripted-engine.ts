/*
 * Puts a scripted api in place of the global one, so that the account components can be tested
 * without a backend. The answers are mocks that a test may change, while events go through a real
 * EventHub and reach whatever has subscribed to them. The clock is fake, so a test calls pass to
 * let timers run and answers arrive.
 */
import { act, cleanup } from "@testing-library/react";
import { onTestFinished, vi } from "vitest";
import type { AuthStatus } from "#engine/backend/session/auth-service.ts";
import type { SyncStatus } from "#engine/backend/sync/sync-status.ts";
import type { AuthApi } from "#engine/host/api/account/auth-api.ts";
import type { SyncApi } from "#engine/host/api/account/sync-api.ts";
import { createEventsApi } from "#engine/host/api/events-api.ts";
import { setLanguage } from "#engine/language/language-store.ts";
import { type EngineEventName, type EngineEvents, EventHub } from "#engine/shared/event-hub.ts";

export const signedIn: AuthStatus = {
  loggedIn: true,
  email: "mei@example.com",
  sessionRecoveryPending: false,
  loginPending: false,
  browserLoginAvailable: true,
  localDataBindingConfirmationRequired: false,
};

export const idleSync: SyncStatus = {
  syncing: false,
  lastSyncAt: null,
  dataChangedAt: null,
  error: null,
  warning: null,
  attachmentIssues: [],
  pendingReason: null,
};

/**
 * Amounts are millionths of a dollar, so the limit is $1.00. The userId is that of the active
 * account below; with another, the panel would report a failed read.
 */
export const sampleBudget = {
  userId: "mei",
  limitMicro: 1_000_000,
  usedMicro: 0,
  reservedMicro: 0,
  adjustmentMicro: 0,
};

/** Lets the time pass, and all that was waiting for it render. */
export const pass = (milliseconds = 0) => act(() => vi.advanceTimersByTimeAsync(milliseconds));

/** For one test: an `api` of two accounts whose answers can be changed, a clock that stands, and English. */
export const installScriptedEngine = () => {
  const events = new EventHub();
  const auth = {
    status: vi.fn<AuthApi["status"]>(async () => signedIn),
    accounts: vi.fn<AuthApi["accounts"]>(async () => [
      { userId: "mei", email: "mei@example.com", active: true },
      { userId: "lin", email: null, active: false },
    ]),
    budget: vi.fn<AuthApi["budget"]>(async () => sampleBudget),
    startBrowserLogin: vi.fn<AuthApi["startBrowserLogin"]>(async () => ({ ok: true, message: "Page opened" })),
    switchAccount: vi.fn<AuthApi["switchAccount"]>(async () => undefined),
    forgetAccount: vi.fn<AuthApi["forgetAccount"]>(async () => undefined),
  };
  // now has no answer of its own and returns undefined, so a test that syncs must give it a result
  // first.
  const sync = { status: vi.fn<SyncApi["status"]>(async () => idleSync), now: vi.fn<SyncApi["now"]>() };
  vi.stubGlobal("api", { auth, sync, events: createEventsApi({ events }) });
  vi.useFakeTimers();
  setLanguage("en");
  onTestFinished(() => {
    // Unmounts first, while the fake clock and the api are still there for the components' own
    // cleanup.
    cleanup();
    vi.useRealTimers();
    vi.restoreAllMocks();
    vi.unstubAllGlobals();
  });
  // Wrapped in act, so the renders that the event causes are done once the call is awaited.
  const emit = <Name extends EngineEventName>(name: Name, event: EngineEvents[Name]) =>
    act(async () => events.emit(name, event));
  return { auth, sync, emit };
};
