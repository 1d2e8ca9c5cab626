import type { WorkspaceDraft } from "../draft/workspace-draft.ts";
import type { KeyChanges } from "../keys/key-changes.ts";
import type { PulledRow } from "./pulled-rows.ts";

/** All that has changed in the cloud. A row that is missing has not: only deletion records delete. */
export interface CloudSnapshot {
  readonly canvases: readonly PulledRow[];
  readonly nodes: readonly PulledRow[];
  readonly providers: readonly PulledRow[];
  /** With `api_key`. */
  readonly provider_secrets: readonly PulledRow[];
  readonly memories: readonly PulledRow[];
  readonly settings: readonly PulledRow[];
  readonly tombstones: readonly PulledRow[];
}

/** One merge at work: the draft it changes, and what holds for all of it. */
export interface CloudMerge {
  readonly draft: WorkspaceDraft;
  readonly keys: KeyChanges;
  readonly userId: string;
  readonly deletions: Deletions;
  /** The cards whose turns run on this device. */
  readonly runningCards: ReadonlySet<string>;
  /** Settings that are another device's own affair. */
  readonly blockedSettings: ReadonlySet<string>;
}

/** When each record was last deleted elsewhere, by `keyOf`. */
export type Deletions = ReadonlyMap<string, number>;
