/*
 * Decides between the waiting screen, the workspace and the sign-in screen by the latest access
 * status. On mount an effect starts a poller, which asks on a timer and on events that may change
 * the answer, and passes only differing results to the component's state. When a signed-in status
 * is lost, the new screen is rendered first and the account's data cleared after it. Unmounting
 * ends the poller and its listeners.
 */
import { type ReactNode, useCallback, useEffect, useRef, useState } from "react";
import { flushSync } from "react-dom";
import type { AuthStatus } from "#engine/backend/session/auth-service.ts";
import { useLanguage } from "#engine/language/use-language.ts";
import { messageOf } from "#engine/shared/errors.ts";
import { isSameData } from "#engine/shared/plain-data.ts";
import { onInterfaceEvent } from "#ui/shared/interface-events.ts";
import { WaitingScreen } from "../screens/waiting-screen.tsx";
import { SignInScreen } from "../sign-in/sign-in-screen.tsx";
import { type AuthStatusPoller, appPhase, createAuthStatusPoller, isSignedIn } from "./auth-status-poller.ts";
import { clearAfterSignOut } from "./clear-account.ts";

/**
 * Both null means that nothing is known yet. Both can be set: after a passing failure the last
 * good status stands beside the error, and the workspace stays.
 */
interface Access {
  readonly status: AuthStatus | null;
  readonly error: string | null;
}

const unknownAccess: Access = { status: null, error: null };
const pollEveryMs = 1_500;

/** Shows its children to whoever is signed in, and the way in to everybody else. */
export const WorkspaceGate = ({ children }: { readonly children: ReactNode }) => {
  const { t } = useLanguage();
  const [{ status, error }, setAccess] = useState(unknownAccess);
  const [authMessage, setAuthMessage] = useState<string | null>(null);
  const poller = useRef<AuthStatusPoller>(null);
  // Reads the ref at call time, since the poller exists only once the effect has run; before that
  // the call does nothing.
  const refresh = useCallback(async () => await poller.current?.refresh(), []);

  useEffect(() => {
    const accessPoller = startAccessPoller(setAccess);
    poller.current = accessPoller;
    const stopListening = api.events.onAuthResult(({ ok, message }) => setAuthMessage(ok ? null : message));
    return () => {
      accessPoller.dispose();
      stopListening();
    };
  }, []);

  switch (appPhase(status, error)) {
    case "loading":
      return <WaitingScreen text={t("正在打开工作区…", "Opening workspace…")} />;
    case "workspace":
      return children;
    case "sign-in":
      return <SignInScreen status={status} error={error} authMessage={authMessage} onRefresh={refresh} />;
  }
};

/** Asks at once, and again whenever the answer may be another. Only changes are shown. */
const startAccessPoller = (show: (access: Access) => void): AuthStatusPoller => {
  // Kept outside React, so that each answer is compared with the last one reported, not with state
  // captured by an older render.
  let shown = unknownAccess;
  const poller = createAuthStatusPoller(
    () => api.auth.status(),
    (status, error) => {
      const access = { status, error: error === undefined ? null : messageOf(error) };
      // With a question every 1.5 seconds most answers repeat the last; without this each would
      // render the tree again.
      if (isSameData(access, shown)) return;
      // Worked out before `shown` is replaced. A null status counts too, so a forced refresh of a
      // signed-in user also clears.
      const signedOut = isSignedIn(shown.status) && !isSignedIn(status);
      shown = access;
      // At once: a workspace that outlived the clearing, because the next answer was quick, would never load again.
      flushSync(() => show(access));
      // After the flush the workspace is already unmounted, so no component of it sees the stores
      // being emptied.
      if (signedOut) clearAfterSignOut();
    },
  );

  // Takes no argument on purpose of its callers: an event handed straight to the poller would be
  // truthy and pass for `force`.
  const refresh = (): void => void poller.refresh();
  const listening = new AbortController();
  const { signal } = listening;
  window.addEventListener("focus", refresh, { signal });
  window.addEventListener("online", refresh, { signal });
  // Fires for hiding as well as for showing; only a page that has become visible asks.
  document.addEventListener("visibilitychange", () => document.hidden || refresh(), { signal });
  const timer = setInterval(refresh, pollEveryMs);
  const subscriptions = [
    api.events.onAuthResult(refresh),
    // Its beginning tells nothing of who is signed in.
    api.events.onSyncStatus(({ syncing }) => syncing || refresh()),
    onInterfaceEvent("mossferry:auth-access-changed", () => void poller.refresh(true)),
  ];
  refresh();

  return {
    refresh: poller.refresh,
    dispose: () => {
      // Comes first, so an answer still on its way reports nothing to a gate that is gone.
      poller.dispose();
      listening.abort();
      clearInterval(timer);
      for (const end of subscriptions) end();
    },
  };
};
