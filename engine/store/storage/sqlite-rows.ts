import type { SqliteRow, SqliteStatement, SqliteValue } from "#engine/platform/sqlite-connection.ts";
import { isPlainObject, type PlainObject } from "#engine/shared/plain-data.ts";
import { parseJson, plainObject } from "../records/json-values.ts";
import { storableText } from "../records/storable-text.ts";
import type { WorkspaceState } from "../records/workspace-state.ts";
import { recordChanges } from "./record-changes.ts";
import {
  metadataFields,
  type RecordListName,
  type RecordLists,
  readRecords,
  readStateFields,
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

/** In the order in which a database is emptied. */
export const snapshotTables = ["memories", "nodes", "providers", "canvases", "settings", "app_metadata"] as const;

/**
 * The statements that lead from one state of the tables to the next: deletions first, then a row for all that is new or
 * changed. From null, whatever the tables hold is replaced.
 */
export const snapshotStatements = (
  previous: WorkspaceState | null,
  next: WorkspaceState,
): readonly SqliteStatement[] => {
  const canvases = listStatements("canvases", previous?.canvases, next.canvases);
  const nodes = listStatements("nodes", previous?.nodes, next.nodes);
  const providers = listStatements("providers", previous?.providers, next.providers);
  const memories = listStatements("memories", previous?.memories, next.memories);
  return [
    ...(previous ? [] : snapshotTables.map((table) => ({ statement: `DELETE FROM ${table}`, values: [] }))),
    ...[canvases, nodes, providers, memories].flatMap(({ deletions }) => deletions),
    ...canvases.upserts,
    ...nodes.upserts,
    ...providers.upserts,
    ...singleRowStatements("settings", previous && settingsText(previous), settingsText(next)),
    ...memories.upserts,
    ...singleRowStatements("app_metadata", previous && metadataText(previous), metadataText(next)),
  ];
};

const listStatements = <Name extends RecordListName>(
  name: Name,
  previous: readonly RecordLists[Name][number][] = [],
  next: readonly RecordLists[Name][number][],
): { readonly deletions: readonly SqliteStatement[]; readonly upserts: readonly SqliteStatement[] } => {
  const { deletedIds, changed } = recordChanges(previous, next);
  const fields = Object.values(columns[name]);
  const statement = upsertStatement(name, Object.keys(columns[name]));
  return {
    deletions: deletedIds.map((id) => ({ statement: `DELETE FROM ${name} WHERE id = ?`, values: [id] })),
    upserts: changed.flatMap(({ before, after }) => {
      const values = fields.map((field) => sqliteValue(after[field]));
      const isSame = before && fields.every((field, index) => sqliteValue(before[field]) === values[index]);
      return isSame ? [] : [{ statement, values }];
    }),
  };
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
