/*
 * Turns the workspace's records into rows of the cloud's tables. `toCloudRow` sorts out built-in
 * providers, lets the reader for the entity build the row, and then makes its texts storable.
 * `localRowUpdatedAt` answers when such a row was last changed and builds it only where the record
 * alone can't tell. Null means throughout that the cloud gets no row, whether the record is
 * missing or has to stay on this device.
 */
import type { WorkspaceDraft } from "../draft/workspace-draft.ts";
import { isBuiltInProviderRow } from "../records/mutation-log.ts";
import { providerKeyScope } from "../records/provider-scope.ts";
import { isLocalOnlySetting, isSettingKey } from "../records/settings.ts";
import { withStorableTexts } from "../records/storable-text.ts";
import type { Canvas, Memory, Node, Provider, SyncedEntity } from "../records/workspace-state.ts";

/** The cloud's tables: what one row of each holds. */
export interface CloudRows {
  readonly canvases: CanvasRow;
  readonly nodes: NodeRow;
  readonly providers: ProviderRow;
  readonly provider_secrets: ProviderSecretRow;
  readonly memories: MemoryRow;
  readonly settings: SettingRow;
}

/**
 * This compiles only while `CloudRows` covers each synced entity. A new entity therefore needs a
 * row type, a key column and a reader before the types agree again.
 */
export type CloudRow = CloudRows[SyncedEntity];

/** The column that names a row within its account. */
export const syncKeyColumn = {
  canvases: "id",
  nodes: "id",
  providers: "id",
  provider_secrets: "provider_id",
  memories: "id",
  settings: "key",
} as const satisfies Readonly<Record<SyncedEntity, string>>;

export interface CanvasRow {
  readonly id: string;
  readonly title: string;
  readonly web_search: boolean;
  readonly response_media_enabled: boolean;
  readonly thinking_enabled: boolean;
  readonly created_at: number;
  readonly updated_at: number;
}

/** Fields that end in `_json` hold JSON texts. */
export interface NodeRow {
  readonly id: string;
  readonly canvas_id: string;
  readonly parent_id: string | null;
  readonly user_message: string;
  readonly assistant_message: string;
  readonly model: string;
  readonly provider_id: string;
  readonly status: string;
  readonly error: string | null;
  readonly usage_json: string | null;
  readonly position_json: string | null;
  readonly size_json: string | null;
  /**
   * Null stands for an empty list here and in `sources_json`.
   */
  readonly attachments_json: string | null;
  readonly sources_json: string | null;
  readonly created_at: number;
  readonly updated_at: number;
}

export interface MemoryRow {
  readonly id: string;
  readonly content: string;
  readonly source_canvas_id: string;
  readonly source_node_id: string | null;
  /**
   * The record holds this as JSON text already, and it is passed on as it is.
   */
  readonly branch_json: string | null;
  readonly created_at: number;
  readonly updated_at: number;
}

export interface ProviderRow {
  readonly id: string;
  readonly type: string;
  readonly name: string;
  readonly base_url: string | null;
  readonly models_json: string;
  readonly enabled: boolean;
  readonly created_at: number;
  readonly updated_at: number;
}

/** The upload adds the key itself and leaves `seed_only` out, which only decides whether it may replace a row. */
export interface ProviderSecretRow {
  readonly provider_id: string;
  /**
   * The endpoint the key belongs to, as `providerKeyScope` gives it. A row is made only while this
   * still matches the provider.
   */
  readonly scope: string;
  readonly updated_at: number;
  readonly seed_only: 0 | 1;
}

export interface SettingRow {
  readonly key: string;
  /** JSON text. */
  readonly value: string;
  readonly updated_at: number;
}

/** The cloud's row of a record; null when there is none or it stays on this device. */
export const toCloudRow = <Entity extends SyncedEntity>(
  records: WorkspaceDraft,
  entity: Entity,
  id: string,
): CloudRows[Entity] | null => {
  // Built-in providers are turned away before any reader runs, even if the draft holds a record
  // for them.
  const row = isBuiltInProviderRow(entity, id) ? null : rowReaders[entity](records, id);
  // Records of earlier versions may still hold other texts.
  return row && withStorableTexts(row);
};

/** When the record was last changed, if it has a row in the cloud. */
export const localRowUpdatedAt = (records: WorkspaceDraft, entity: SyncedEntity, id: string): number | null => {
  // The same check as in `toCloudRow`. It is needed again because the shortcut below takes the
  // time from the record and would give a built-in provider one.
  if (isBuiltInProviderRow(entity, id)) return null;
  // The row itself is worth making only where it decides whether there is one.
  const record = entity === "settings" || entity === "provider_secrets" ? undefined : records[entity].get(id);
  // A canvas, card, provider or memory answers from its record. Settings and keys go through the
  // row, since they can have a time and still not be sent. `??` lets a time of 0 stand, where `||`
  // would take it for missing.
  return record?.updatedAt ?? toCloudRow(records, entity, id)?.updated_at ?? null;
};

const rowReaders: {
  readonly [Entity in SyncedEntity]: (records: WorkspaceDraft, id: string) => CloudRows[Entity] | null;
} = {
  canvases: ({ canvases }, id) => mapRecord(canvases.get(id), canvasRow),
  nodes: ({ nodes }, id) => mapRecord(nodes.get(id), nodeRow),
  providers: ({ providers }, id) => mapRecord(providers.get(id), providerRow),
  memories: ({ memories }, id) => mapRecord(memories.get(id), memoryRow),
  provider_secrets: ({ providers, providerSecrets }, id) => {
    const provider = providers.get(id);
    const meta = providerSecrets.get(id);
    // When a key was stored for one address and the provider has moved to another, the scopes
    // differ and the key has no row.
    if (!provider || !meta || meta.scope !== providerKeyScope(provider)) return null;
    // The key itself is not part of the row, only its scope and time.
    return { provider_id: id, scope: meta.scope, updated_at: meta.updatedAt, seed_only: meta.seedOnly ? 1 : 0 };
  },
  settings: ({ settings, settingsUpdatedAt }, key) => {
    const updatedAt = settingsUpdatedAt[key];
    // A setting without a time has nothing to be compared by, so it is not sent. `isSettingKey`
    // must come before the settings are read, because `key` may be any string.
    if (!isSettingKey(key) || updatedAt === undefined || isLocalOnlySetting(settings, key)) return null;
    // Even plain text becomes JSON: en is sent as "en", with the quotes.
    return { key, value: JSON.stringify(settings[key]), updated_at: updatedAt };
  },
};

/**
 * Lookups give undefined for a missing record, while rows use null. This is where the one becomes
 * the other.
 */
const mapRecord = <Value, Row>(record: Value | undefined, toRow: (record: Value) => Row): Row | null =>
  record === undefined ? null : toRow(record);

/**
 * `autoNamePending` has no column, so it does not travel with the canvas.
 */
const canvasRow = (canvas: Canvas): CanvasRow => ({
  id: canvas.id,
  title: canvas.title,
  web_search: canvas.webSearch,
  response_media_enabled: canvas.responseMediaEnabled,
  thinking_enabled: canvas.thinkingEnabled,
  created_at: canvas.createdAt,
  updated_at: canvas.updatedAt,
});

/**
 * Without usage the column is null, and so it is for an empty list of attachments; one attachment
 * gives the text of a list with one entry.
 */
const nodeRow = (node: Node): NodeRow => ({
  id: node.id,
  canvas_id: node.canvasId,
  parent_id: node.parentId,
  user_message: node.userMessage,
  assistant_message: node.assistantMessage,
  model: node.model,
  provider_id: node.providerId,
  status: node.status,
  error: node.error,
  usage_json: jsonOrNull(node.usage),
  position_json: jsonOrNull(node.position),
  size_json: jsonOrNull(node.size),
  attachments_json: node.attachments.length > 0 ? JSON.stringify(node.attachments) : null,
  sources_json: node.sources.length > 0 ? JSON.stringify(node.sources) : null,
  created_at: node.createdAt,
  updated_at: node.updatedAt,
});

/**
 * The canvas and card of a memory go into the `source_` columns. `branchJson` must not be
 * stringified again, or the other side would read a string instead of the value.
 */
const memoryRow = (memory: Memory): MemoryRow => ({
  id: memory.id,
  content: memory.content,
  source_canvas_id: memory.canvasId,
  source_node_id: memory.sourceNodeId,
  branch_json: memory.branchJson,
  created_at: memory.createdAt,
  updated_at: memory.updatedAt,
});

/**
 * `models_json` can't be null, so a provider without models sends "[]", unlike the lists of a
 * card.
 */
const providerRow = (provider: Provider): ProviderRow => ({
  id: provider.id,
  type: provider.type,
  name: provider.name,
  base_url: provider.baseUrl,
  models_json: JSON.stringify(provider.models),
  enabled: provider.enabled,
  created_at: provider.createdAt,
  updated_at: provider.updatedAt,
});

/**
 * `JSON.stringify(null)` would give the text "null", which is not an empty column.
 */
const jsonOrNull = (value: object | null): string | null => (value === null ? null : JSON.stringify(value));
