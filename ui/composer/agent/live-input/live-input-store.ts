import { createStore, useStore } from "zustand";
import type { PendingInput } from "#engine/remote/devices/device-records.ts";
import type { Draft } from "../../draft/composer-mode.ts";

/** What is said to running turns, as far as this phone is at work on it. What waits on a computer, that computer tells. */
export interface LiveInputState {
  /** Until their computer has them. */
  readonly onTheirWay: readonly LiveInputOnItsWay[];
  /** What waits on computers, as long as they list it. */
  readonly queued: readonly QueuedInput[];
  /** The last one that failed. Sent again as it was, it is the same message to its computer. */
  readonly failed: LiveInput | null;
  /** The waiting message that is being changed. */
  readonly busy: { readonly id: string; readonly with: "append" | "cancel" } | null;
  /** Called off just now. Their computer may still list them for a moment. */
  readonly removedIds: ReadonlySet<string>;
  /** What came of the last attempt, where there is something to tell. */
  readonly notice: LiveInputNotice | null;
}

export interface LiveInputNotice {
  /** The `draftKey` of the place. */
  readonly key: string;
  readonly text: string;
  /** The message that it is about, if it can be read nowhere else. */
  readonly said?: string;
}

export interface LiveInput extends Draft, Pick<PendingInput, "id" | "mode"> {
  readonly nodeId: string;
}

export interface LiveInputOnItsWay extends LiveInput {
  /** The `draftKey` of the place where it was written. */
  readonly key: string;
  /** Settles when it is known what becomes of it, see `LiveInputEngine.send`. */
  readonly answer: Promise<void>;
  /** What the card's computer told of already when it was sent. */
  readonly idsBefore: ReadonlySet<string>;
}

export interface QueuedInput extends Pick<LiveInput, "id" | "text"> {
  /** As it was written. */
  readonly draft: Draft;
  /** The `draftKey` of the place where that was. */
  readonly key: string;
  readonly canvasId: string | null;
  readonly deviceId: string;
  /** The run of the computer's app that has it. */
  readonly epoch: string;
  /** The ids of cards that are none of its own. */
  readonly cardsBefore: ReadonlySet<string>;
  /** Before this moment its computer may not list it yet. 0 once it has; infinite while it is looked for after a restart. */
  readonly listedFrom: number;
}

/** For so long a computer's list may be older than what was done there: at rest it is read every 5 s. */
export const listLagMs = 8_000;

export const liveInputStore = createStore<LiveInputState>(() => ({
  onTheirWay: [],
  queued: [],
  failed: null,
  busy: null,
  removedIds: new Set(),
  notice: null,
}));

export const useLiveInputStore = <Selected>(selector: (state: LiveInputState) => Selected): Selected =>
  useStore(liveInputStore, selector);

export const resetLiveInputStore = (): void => liveInputStore.setState(liveInputStore.getInitialState(), true);
