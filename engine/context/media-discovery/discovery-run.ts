import { Budget } from "./budget.ts";
import type { MediaTexts } from "./media-plan.ts";
import type { Openverse, SearchRun } from "./search/openverse.ts";

/** One call of a model, made with the planner's instructions. */
export type AskModel = (prompt: string, signal: AbortSignal) => Promise<string>;

/** What all steps of one search for pictures share. */
export interface DiscoveryRun extends SearchRun {
  readonly texts: MediaTexts;
  /** Chooses among what was found. */
  readonly select: AskModel;
  readonly openverse: Openverse;
  /** Asks the collection that has the pictures. */
  readonly fetch: typeof fetch;
  readonly searches: Budget;
  readonly selections: Budget;
  readonly verifications: Budget;
}

export const startRun = (
  inputs: Pick<DiscoveryRun, "texts" | "select" | "openverse" | "fetch" | "signal">,
): DiscoveryRun => ({
  ...inputs,
  found: new Map(),
  searches: new Budget(12),
  selections: new Budget(3),
  verifications: new Budget(4),
});
