import type { SqliteRow, SqliteStatement, SqliteValue } from "#engine/platform/sqlite-connection.ts";
import { isPlainObject, type PlainObject, parseJson, plainObject } from "#engine/shared/plain-data.ts";
import { slicesByWeight } from "#engine/shared/slices.ts";
import { storableText } from "../records/storable-text.ts";
import type { WorkspaceState } from "../records/workspace-state.ts";
import { recordChanges } from "./record-changes.ts";
import {
  metadataFields,
  type RecordListName,
  type RecordLists,
  readRecords,
  readStateFields,
  recordListNames,
  type StateFields,
} from "./stored-records.ts";

/** The field that each column holds, in the order of the columns. */
const columns: {
  readonly [Name in RecordListName]: Readonly<Record<string, keyof RecordLists[Name][number]>>;
} = {
  canvases: {
    id: "id",
    title: "title",
    auto_name_pending: "autoNamePending",
    web_search: "webSearch",
    response_media_enabled: "responseMediaEnabled",
    thinking_enabled: "thinkingEnabled",
    created_at: "createdAt",
    updated_at: "updatedAt",
  },
  nodes: {
    id: "id",
    canvas_id: "canvasId",
    parent_id: "parentId",
    user_message: "userMessage",
    assistant_message: "assistantMessage",
    model: "model",
    provider_id: "providerId",
    status: "status",
    error: "error",
    usage_json: "usage",
    position_json: "position",
    size_json: "size",
    attachments_json: "attachments",
    sources_json: "sources",
    created_at: "createdAt",
    updated_at: "updatedAt",
  },
  providers: {
    id: "id",
    type: "type",
    name: "name",
    base_url: "baseUrl",
    has_key: "hasKey",
    models_json: "models",
    enabled: "enabled",
    created_at: "createdAt",
    updated_at: "updatedAt",
  },
  memories: {
    id: "id",
    content: "content",
    source_canvas_id: "canvasId",
    source_node_id: "sourceNodeId",
    created_at: "createdAt",
    updated_at: "updatedAt",
    branch_json: "branchJson",
  },
};

/** Runs for every card at each start, so it makes nothing but the record's fields. */
export const recordsFromRows = <Name extends RecordListName>(
  name: Name,
  rows: readonly SqliteRow[],
): RecordLists[Name] => {
  const fieldsByColumn = Object.entries<string>(columns[name]);
  return readRecords[name](
    rows.map((row) => {
      const fields: Record<string, unknown> = {};
      for (const [column, field] of fieldsByColumn) fields[field] = row[column];
      return fields;
    }),
  );
};

export const stateFieldsFromRows = (settings: SqliteRow | undefined, metadata: SqliteRow | undefined): StateFields =>
  readStateFields({ ...plainObject(parseJson(metadata?.value_json)), settings: parseJson(settings?.value_json) });

/** Where the rows of a table lie, and about how many characters each holds. */
export const sizesQuery = (name: RecordListName): string => {
  const lengths = Object.keys(columns[name]).map((column) => `coalesce(length(${column}), 0)`);
  return `SELECT rowid AS place, ${lengths.join(" + ")} AS size FROM ${name} ORDER BY rowid`;
};

/**
 * The statements that lead from one state of the tables to the next: deletions first, then all that is new or changed. Tables
 * out of step also hold rows without an id, which gave no record, or lack the settings.
 */
export const snapshotStatements = (
  previous: WorkspaceState,
  next: WorkspaceState,
  inStep: boolean,
): readonly SqliteStatement[] => {
  const canvases = listStatements("canvases", previous.canvases, next.canvases);
  const nodes = listStatements("nodes", previous.nodes, next.nodes);
  const providers = listStatements("providers", previous.providers, next.providers);
  const memories = listStatements("memories", previous.memories, next.memories);
  return [
    ...(inStep ? [] : recordListNames.map((name) => ({ statement: `DELETE FROM ${name} WHERE id = ''`, values: [] }))),
    ...[canvases, nodes, providers, memories].flatMap(({ deletions }) => deletions),
    ...canvases.changes,
    ...nodes.changes,
    ...providers.changes,
    // With thousands of notices in them, their text takes longer to make than all else that a change asks for.
    ...(inStep && previous.settings === next.settings
      ? []
      : singleRowStatements("settings", inStep ? settingsText(previous) : null, settingsText(next))),
    ...memories.changes,
    ...singleRowStatements("app_metadata", metadataText(previous), metadataText(next)),
  ];
};

/** The phone's plugin looks through all tables before it runs a deletion, so one serves for many rows. */
const deletionsAtOnce = 500;

const listStatements = <Name extends RecordListName>(
  name: Name,
  previous: readonly RecordLists[Name][number][],
  next: readonly RecordLists[Name][number][],
): { readonly deletions: readonly SqliteStatement[]; readonly changes: readonly SqliteStatement[] } => {
  const { deletedIds, changed } = recordChanges(previous, next);
  return {
    deletions: [...slicesByWeight(deletedIds, () => 1, deletionsAtOnce)].map((ids) => ({
      statement: `DELETE FROM ${name} WHERE id IN (${ids.map(() => "?").join(", ")})`,
      values: ids,
    })),
    changes: changed.flatMap(({ before, after }) => rowStatements(name, before, after)),
  };
};

/** Of a row that is there already, only what changed is written: a card that moves leaves its long texts alone. */
const rowStatements = <Name extends RecordListName>(
  name: Name,
  before: RecordLists[Name][number] | undefined,
  after: RecordLists[Name][number],
): readonly SqliteStatement[] => {
  const fields = Object.entries(columns[name]) as [string, keyof RecordLists[Name][number]][];
  if (!before) {
    const values = fields.map(([, field]) => sqliteValue(after[field]));
    return [{ statement: upsertStatement(name, Object.keys(columns[name])), values }];
  }
  const changes = fields.filter(([, field]) => sqliteValue(before[field]) !== sqliteValue(after[field]));
  if (changes.length === 0) return [];
  const assignments = changes.map(([column]) => `${column} = ?`).join(", ");
  const values = changes.map(([, field]) => sqliteValue(after[field]));
  return [{ statement: `UPDATE ${name} SET ${assignments} WHERE id = ?`, values: [...values, after.id] }];
};

const singleRowStatements = (
  table: "settings" | "app_metadata",
  previous: string | null,
  next: string,
): readonly SqliteStatement[] =>
  previous === next ? [] : [{ statement: upsertStatement(table, ["id", "value_json"], "1, ?"), values: [next] }];

const upsertStatement = (
  table: string,
  names: readonly string[],
  placeholders = names.map(() => "?").join(", "),
): string => {
  const updates = names.filter((name) => name !== "id").map((name) => `${name} = excluded.${name}`);
  return `INSERT INTO ${table} (${names.join(", ")}) VALUES (${placeholders}) ON CONFLICT(id) DO UPDATE SET ${updates.join(", ")}`;
};

const sqliteValue = (value: unknown): SqliteValue => {
  if (typeof value === "number") return value;
  if (typeof value === "string") return storableText(value);
  if (typeof value === "boolean") return value ? 1 : 0;
  return value === null || value === undefined ? null : JSON.stringify(value);
};

/** The notices and the read receipts among them gather by the thousand, and change one by one. */
const settingsText = ({ settings }: WorkspaceState): string => jsonText(settings, 2);

const metadataText = (state: WorkspaceState): string =>
  `{${metadataFields.map((field) => `${JSON.stringify(field)}:${jsonText(state[field])}`).join(",")}}`;

const texts = new WeakMap<object, string>();

/**
 * Each object's text is made once: the settings and the metadata are written whole, and most of them stays the same. Down
 * to the given depth a text is put together from those of the fields.
 */
const jsonText = (value: unknown, depth = 0): string => {
  if (typeof value !== "object" || value === null) return JSON.stringify(value);
  const text =
    texts.get(value) ?? (depth > 0 && isPlainObject(value) ? joinedText(value, depth) : JSON.stringify(value));
  texts.set(value, text);
  return text;
};

const joinedText = (object: PlainObject, depth: number): string => {
  let fields = "";
  for (const key in object) {
    if (object[key] !== undefined)
      fields += `${fields && ","}${JSON.stringify(key)}:${jsonText(object[key], depth - 1)}`;
  }
  return `{${fields}}`;
};
