import { useMemo, useSyncExternalStore } from "react";
import { pagePlatform } from "./page-platform.ts";

export const isIos = pagePlatform() === "ios";

/** An iPad keeps the phone's layout up to its full width in portrait. */
export const phoneWidthQuery = isIos ? "(max-width: 1024px)" : "(max-width: 599px)";
const landscapePhoneQuery = "(orientation: landscape) and (max-height: 500px)";
export const mobileLayoutQuery = `${phoneWidthQuery}, ${landscapePhoneQuery}`;
/** Never matches on iOS, which has nothing between the phone's layout and the wide one. */
export const mediumWindowQuery = isIos ? "(max-width: 0px)" : "(min-width: 600px) and (max-width: 839px)";

/** For animations played by script. Those of the styles stop by themselves. */
export const prefersReducedMotion = (): boolean => matchMedia("(prefers-reduced-motion: reduce)").matches;

export const useMediaQuery = (query: string): boolean => {
  const { subscribe, matches } = useMemo(() => createQueryStore(query), [query]);
  return useSyncExternalStore(subscribe, matches);
};

const createQueryStore = (query: string) => {
  const list = matchMedia(query);
  return {
    matches: () => list.matches,
    subscribe: (onChange: () => void) => {
      list.addEventListener("change", onChange);
      return () => list.removeEventListener("change", onChange);
    },
  };
};
