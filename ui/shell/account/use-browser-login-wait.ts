import { useEffect, useRef, useState } from "react";
import type { Unsubscribe } from "#engine/shared/unsubscribe.ts";
import { onWindowEvent } from "#engine/shared/window-events.ts";

export interface BrowserLoginWait {
  readonly waiting: boolean;
  start(): void;
  finish(): void;
}

/** The link that leads back arrives a moment after the app is in front again. */
const returnDelayMs = 800;
const longestWaitMs = 600_000;

/** How long to say "Signing in…" once the user has been led to the browser. */
export const useBrowserLoginWait = (loginPending: boolean): BrowserLoginWait => {
  const [waiting, setWaiting] = useState(false);
  const sawPending = useRef(false);

  useEffect(() => {
    if (!waiting) sawPending.current = false;
    else if (loginPending) sawPending.current = true;
    else if (sawPending.current) setWaiting(false);
  }, [waiting, loginPending]);

  useEffect(() => (waiting ? subscribeToLoginEnd(() => setWaiting(false)) : undefined), [waiting]);

  return { waiting, start: () => setWaiting(true), finish: () => setWaiting(false) };
};

/** The wait is over when the sign-in has a result, when the user is back without one, or when it has expired. */
const subscribeToLoginEnd = (end: () => void): Unsubscribe => {
  let watching = true;
  const stopResults = api.events.onAuthResult(end);
  const stopReturns = subscribeToAppReturn(async () => {
    // The engine answers only after it has dealt with the link, if one came.
    await api.auth.status().catch(() => undefined);
    if (watching) end();
  });
  const expiry = setTimeout(end, longestWaitMs);
  return () => {
    watching = false;
    stopResults();
    stopReturns();
    clearTimeout(expiry);
  };
};

/** Phones differ in which of the three signs they give, and most give several. */
const subscribeToAppReturn = (listener: () => void): Unsubscribe => {
  let wasAway = false;
  let timer: ReturnType<typeof setTimeout> | undefined;
  const follow = (inFront: boolean): void => {
    clearTimeout(timer);
    if (!inFront) wasAway = true;
    else if (wasAway) timer = setTimeout(listener, returnDelayMs);
  };

  const listening = new AbortController();
  const { signal } = listening;
  document.addEventListener("visibilitychange", () => follow(!document.hidden), { signal });
  window.addEventListener("blur", () => follow(false), { signal });
  window.addEventListener("focus", () => follow(true), { signal });
  const stopAppEvents = onWindowEvent("mossferry:app-active", follow);
  return () => {
    listening.abort();
    stopAppEvents();
    clearTimeout(timer);
  };
};
