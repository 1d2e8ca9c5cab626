import { useEffect } from "react";
import { refreshAllProviderModels } from "#ui/store/account/provider-actions.ts";
import { appStore } from "#ui/store/app-store.ts";

const offerEveryMs = 60_000;

/** Lets an app that stays open for days catch up with new models. The store knows whether it is time yet. */
export const useModelRefresh = (): void =>
  useEffect(() => {
    const listening = new AbortController();
    const { signal } = listening;
    document.addEventListener("visibilitychange", offerRefresh, { signal });
    window.addEventListener("focus", offerRefresh, { signal });
    window.addEventListener("online", offerRefresh, { signal });
    const timer = setInterval(offerRefresh, offerEveryMs);
    return () => {
      listening.abort();
      clearInterval(timer);
    };
  }, []);

const offerRefresh = (): void => {
  if (document.hidden || !navigator.onLine || !appStore.getState().settings) return;
  // The lists that are there stay good enough.
  refreshAllProviderModels(false).catch(() => undefined);
};
