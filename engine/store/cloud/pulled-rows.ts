import { isPlainObject, parseJson, plainObject } from "#engine/shared/plain-data.ts";
import { parseAttachmentList } from "../records/attachment-record.ts";
import type { SettingKey, Settings } from "../records/settings.ts";
import { readSetting } from "../records/settings-repair.ts";
import { parseSourceLinks } from "../records/source-links.ts";
import type { Canvas, Memory, Node, NodeStatus, Position, Provider, Size } from "../records/workspace-state.ts";
import type { CanvasRow, MemoryRow, NodeRow, ProviderRow, SettingRow } from "./cloud-row.ts";

/** A row as the cloud sent it. Other editions of the app write there too: nothing of it is sure. */
export type PulledRow = Readonly<Record<string, unknown>>;

/** Has only the columns that this app writes: a field that is read but never sent would be lost with the next pull. */
type Pulled<Row> = Readonly<Partial<Record<keyof Row, unknown>>>;

export const textOf = (value: unknown): string => (value === null || value === undefined ? "" : String(value));

/** A time that no clock could give counts as none, or it would carry this device's clock away for good. */
export const timeOf = (value: unknown): number => {
  const time = Number(value);
  return Number.isInteger(time) && time > 0 && time <= latestDate ? time : 0;
};

/**
 * Far from the last time that a date can have, 8.64e15, which others may write for "never": all that this device changes
 * after it has seen a time gets a later one, and other devices must take that too.
 */
const latestDate = 8e15;

export const canvasFromRow = (row: Pulled<CanvasRow>, local: Canvas | undefined): Canvas => ({
  id: textOf(row.id),
  title: textOf(row.title),
  autoNamePending: local?.autoNamePending === true && local.title === textOf(row.title),
  webSearch: Boolean(row.web_search),
  responseMediaEnabled: row.response_media_enabled === true,
  thinkingEnabled: row.thinking_enabled === true,
  ...timesOf(row),
});

export const nodeFromRow = (row: Pulled<NodeRow>): Node => {
  const usage = parseJson(row.usage_json);
  return {
    id: textOf(row.id),
    canvasId: textOf(row.canvas_id),
    parentId: textOf(row.parent_id) || null,
    userMessage: textOf(row.user_message),
    assistantMessage: textOf(row.assistant_message),
    model: textOf(row.model),
    providerId: textOf(row.provider_id),
    // A status that only another edition knows is kept for it.
    status: textOf(row.status ?? "done") as NodeStatus,
    error: row.error === null ? null : textOf(row.error),
    usage: isPlainObject(usage) ? usage : null,
    position: numbersOf(row.position_json, "x", "y") as Position | null,
    size: numbersOf(row.size_json, "width", "height") as Size | null,
    attachments: parseAttachmentList(parseJson(row.attachments_json)),
    sources: parseSourceLinks(parseJson(row.sources_json)),
    ...timesOf(row),
  };
};

export const memoryFromRow = (row: Pulled<MemoryRow>): Memory => ({
  id: textOf(row.id),
  content: textOf(row.content),
  canvasId: textOf(row.source_canvas_id),
  sourceNodeId: row.source_node_id ? textOf(row.source_node_id) : null,
  branchJson: typeof row.branch_json === "string" ? row.branch_json : null,
  ...timesOf(row),
});

/** `hasKey` is not in the row: what is known of the key here decides it. */
export const providerFromRow = (row: Pulled<ProviderRow>): Omit<Provider, "hasKey"> => {
  const models = parseJson(row.models_json);
  return {
    id: textOf(row.id),
    type: textOf(row.type),
    name: textOf(row.name),
    baseUrl: textOf(row.base_url) || null,
    models: Array.isArray(models) ? models.filter((model) => typeof model === "string") : [],
    enabled: Boolean(row.enabled),
    ...timesOf(row),
  };
};

/** The default where the row holds no value that fits the setting. */
export const settingFromRow = <Key extends SettingKey>(key: Key, row: Pulled<SettingRow>): Settings[Key] =>
  readSetting(key, parseJson(row.value));

const timesOf = (row: Pulled<CanvasRow>): { readonly createdAt: number; readonly updatedAt: number } => {
  const updatedAt = timeOf(row.updated_at);
  return { createdAt: timeOf(row.created_at) || updatedAt, updatedAt };
};

const numbersOf = (text: unknown, ...fields: readonly string[]): Readonly<Record<string, unknown>> | null => {
  const value = plainObject(parseJson(text));
  return fields.every((field) => Number.isFinite(value[field])) ? value : null;
};
