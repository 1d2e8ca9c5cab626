import { useEffect } from "react";
import { createStore, useStore } from "zustand";
import { memoizeSuccess, nextTask } from "#engine/shared/async.ts";

type Typesetter = typeof import("./views/typeset-answer.tsx");

const typesetterStore = createStore<{ readonly state: Typesetter | "loading" | "failed" }>(() => ({
  state: "loading",
}));

/** The markdown parser, the formula library and their views, which are too heavy for the page's start. */
export const useTypesetter = (): Typesetter | "loading" | "failed" => {
  useEffect(loadTypesetter, []);
  return useStore(typesetterStore, ({ state }) => state);
};

/** Long enough for a canvas that opens to be drawn first. */
const preparationDelayMs = 300;
let prepared = false;

/** Loads it ahead of the first answer, so that nobody sees the wait. */
export const prepareTypesetter = (): void => {
  if (prepared) return;
  prepared = true;
  setTimeout(loadTypesetter, preparationDelayMs);
};

const loadTypesetter = (): void => void loadOnce().catch(() => {});

const loadOnce = memoizeSuccess(async () => {
  try {
    // In tasks of their own: all at once would hold up a slow phone noticeably.
    const { warmUpTypesetting } = await import("./views/warm-up.ts");
    await nextTask();
    const typesetter = await import("./views/typeset-answer.tsx");
    await nextTask();
    typesetter.prepareParser();
    await nextTask();
    typesetterStore.setState({ state: typesetter });
    // Without it, the first formula only comes a little later.
    warmUpTypesetting().catch(() => {});
  } catch (error) {
    console.warn("The typesetter of answers could not be loaded", error);
    typesetterStore.setState({ state: "failed" });
    throw error;
  }
});
