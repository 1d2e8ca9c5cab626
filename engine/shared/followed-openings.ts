import { pageStorage } from "./page-storage.ts";

const storageKey = "mossferry.followedOpenings";
const maxKept = 100;

/**
 * The taps and links from outside that the app has followed. Android starts an app again with what once started it, so one
 * may come back days later. Ids are never used twice.
 */
export const followedOpenings = {
  has(id: string): boolean {
    const isKnown = readIds().includes(id);
    // What comes back once may do so for long.
    if (isKnown) this.add(id);
    return isKnown;
  },
  add(id: string): void {
    const others = readIds().filter((known) => known !== id);
    pageStorage.setItem(storageKey, [...others, id].slice(-maxKept).join("\n"));
  },
};

const readIds = (): readonly string[] => pageStorage.getItem(storageKey)?.split("\n") ?? [];
