import { keyOf } from "../records/mutation-log.ts";
import type { SyncedEntity } from "../records/workspace-state.ts";
import { parentsFirst } from "./parents-first.ts";
import type { PendingRow } from "./sync-snapshot.ts";

/** What others hang on comes first. */
const syncTableOrder = [
  "canvases",
  "providers",
  "provider_secrets",
  "nodes",
  "memories",
  "settings",
] as const satisfies readonly SyncedEntity[];

/**
 * By table and by age, but no card before its parent: after an undo, a device that met it first would take it for the reply
 * to a deleted card, and delete it.
 */
export const inOrderOfUpload = (rows: readonly PendingRow[]): readonly PendingRow[] =>
  parentsFirst(
    rows.toSorted(byTableAndAge),
    ({ entry }) => keyOf(entry),
    ({ row }) => keyOf({ entity: "nodes", id: (row && "parent_id" in row && row.parent_id) || "" }),
  );

const byTableAndAge = ({ entry: one }: PendingRow, { entry: other }: PendingRow): number =>
  syncTableOrder.indexOf(one.entity) - syncTableOrder.indexOf(other.entity) || one.queuedAt - other.queuedAt;
