/*
 * Turns untyped values from a database into typed workspace data, and repairs or drops what is
 * damaged instead of throwing. Lists go through readRecords, whose readers share readEach for ids
 * and times, and all other fields go through readStateFields. readState joins both for a workspace
 * that is stored as one object. The small helpers at the end accept a value either as itself or in
 * the form that SQLite gives it, so one set of readers serves both kinds of database.
 */
import { sanitizeBundledModelCache } from "#engine/models/catalog/model-cache.ts";
import { desktopNotificationSettings } from "#engine/notices/notice-rules.ts";
import { type PlainObject, parseJson, plainObject, plainObjectFrom } from "#engine/shared/plain-data.ts";
import { textOf, timeOf } from "../cloud/pulled-rows.ts";
import { normalizeProviderSecrets } from "../provider-key-vault.ts";
import type { CardAttachment } from "../records/attachment-record.ts";
import { defaultSettings, type Settings } from "../records/settings.ts";
import { parseSourceLinks } from "../records/source-links.ts";
import {
  type Canvas,
  type Memory,
  type Node,
  type NodeStatus,
  type Provider,
  type RecordRef,
  syncedEntities,
  type WorkspaceState,
} from "../records/workspace-state.ts";

/** The lists of a workspace that are stored record by record. */
export interface RecordLists {
  readonly canvases: readonly Canvas[];
  readonly nodes: readonly Node[];
  readonly providers: readonly Provider[];
  readonly memories: readonly Memory[];
}

export type RecordListName = keyof RecordLists;

/**
 * The type check refuses a wrong name but not a missing one. A new list has to be added here by
 * hand, or SqliteStateStorage would not compare its rows with its records after a load.
 */
export const recordListNames = [
  "canvases",
  "nodes",
  "providers",
  "memories",
] as const satisfies readonly RecordListName[];

/** All else that a workspace holds. */
export type StateFields = Omit<WorkspaceState, RecordListName | "schemaVersion">;

/** All of them but the settings, in the order in which a phone's database writes them. */
export const metadataFields = [
  "settingsUpdatedAt",
  "providerSecrets",
  "bundledModelCatalogs",
  "outbox",
  "tombstones",
  "emptiedCanvases",
  "lastMutationAt",
  "boundUserId",
  "syncInitialized",
] as const satisfies readonly (keyof StateFields)[];

/**
 * Makes records of what a database gives back. A flag may come as a number and an object as its JSON text. A damaged field
 * takes its empty value, so that the record and all beside it can still be used; only what has no id is no record, and of
 * several with one id the last counts.
 */
export const readRecords: {
  /**
   * Ties each name to its own record type, so a missing reader or one that returns another list's
   * records does not compile.
   */
  readonly [Name in RecordListName]: (stored: readonly unknown[]) => RecordLists[Name];
} = {
  canvases: (stored) =>
    readEach(stored, (fields) => ({
      title: textOf(fields.title),
      autoNamePending: flagOf(fields.autoNamePending),
      webSearch: flagOf(fields.webSearch),
      responseMediaEnabled: flagOf(fields.responseMediaEnabled),
      thinkingEnabled: flagOf(fields.thinkingEnabled),
    })),
  // Usage keeps whatever keys it has, while position and size count only when both of their
  // numbers are there.
  nodes: (stored) =>
    readEach(stored, (fields) => ({
      canvasId: textOf(fields.canvasId),
      parentId: textOrNull(fields.parentId),
      userMessage: textOf(fields.userMessage),
      assistantMessage: textOf(fields.assistantMessage),
      model: textOf(fields.model),
      providerId: textOf(fields.providerId),
      status: textOf(fields.status) as NodeStatus,
      error: textOrNull(fields.error),
      usage: plainObjectFrom(fields.usage),
      position: numbersOf(fields.position, "x", "y"),
      size: numbersOf(fields.size, "width", "height"),
      // Their fields are repaired when the workspace is opened.
      attachments: listOf(fields.attachments) as readonly CardAttachment[],
      sources: parseSourceLinks(listOf(fields.sources)),
    })),
  // Entries of models that are not text are dropped one by one: ["m", 3] becomes ["m"].
  providers: (stored) =>
    readEach(stored, (fields) => ({
      type: textOf(fields.type),
      name: textOf(fields.name),
      baseUrl: textOrNull(fields.baseUrl),
      hasKey: flagOf(fields.hasKey),
      models: listOf(fields.models).filter((model) => typeof model === "string"),
      enabled: flagOf(fields.enabled),
    })),
  // branchJson stays text and is not parsed here, unlike the JSON of the other lists.
  memories: (stored) =>
    readEach(stored, (fields) => ({
      content: textOf(fields.content),
      canvasId: textOf(fields.canvasId),
      sourceNodeId: textOrNull(fields.sourceNodeId),
      branchJson: textOrNull(fields.branchJson),
    })),
};

/** A workspace from its fields as they were stored, lists and all. */
export const readState = (stored: PlainObject): WorkspaceState => ({
  schemaVersion: 5,
  canvases: readRecords.canvases(listOf(stored.canvases)),
  nodes: readRecords.nodes(listOf(stored.nodes)),
  providers: readRecords.providers(listOf(stored.providers)),
  memories: readRecords.memories(listOf(stored.memories)),
  ...readStateFields(stored),
});

/** The rest of a stored workspace. Settings that this version does not know are kept for the one that wrote them. */
export const readStateFields = (stored: PlainObject): StateFields => {
  // The cast checks nothing. Stored values overlay the defaults, so a setting added later gets its
  // default, and the notification settings come last and win over both.
  const settings = plainObject(stored.settings) as Partial<Settings>;
  return {
    settings: { ...defaultSettings, ...settings, ...desktopNotificationSettings(settings) },
    settingsUpdatedAt: timesOf(stored.settingsUpdatedAt),
    providerSecrets: normalizeProviderSecrets(stored.providerSecrets),
    bundledModelCatalogs: sanitizeBundledModelCache(stored.bundledModelCatalogs),
    outbox: listOf(stored.outbox).flatMap((entry) => {
      // An entry without a known entity and an id is dropped alone, and the rest of the outbox
      // stays.
      const ref = readRef(entry);
      return ref ? [{ ...ref, queuedAt: timeOf(plainObject(entry).queuedAt) }] : [];
    }),
    tombstones: listOf(stored.tombstones).flatMap((entry) => {
      const ref = readRef(entry);
      const { deletedAt, queued } = plainObject(entry);
      // Only a real true counts as queued; a number or a text does not.
      return ref ? [{ ...ref, deletedAt: timeOf(deletedAt), queued: queued === true }] : [];
    }),
    emptiedCanvases: timesOf(stored.emptiedCanvases),
    lastMutationAt: timeOf(stored.lastMutationAt),
    boundUserId: typeof stored.boundUserId === "string" ? stored.boundUserId : null,
    syncInitialized: stored.syncInitialized === true,
  };
};

interface CommonFields {
  readonly id: string;
  readonly createdAt: number;
  readonly updatedAt: number;
}

/**
 * Looks fields up by their camelCase names, so rows with columns such as created_at must be
 * renamed before they come here. The result can be shorter than the input, and SqliteStateStorage
 * takes that as the sign that the next save must write everything.
 */
const readEach = <Fields extends object>(
  stored: readonly unknown[],
  read: (fields: PlainObject) => Fields,
): readonly (Fields & CommonFields)[] => {
  // A map keeps the place of the first record with an id but the content of the last: a, b and a
  // again give the second a, then b.
  const records = new Map<string, Fields & CommonFields>();
  for (const value of stored) {
    const fields = plainObject(value);
    const id = textOf(fields.id);
    const createdAt = timeOf(fields.createdAt);
    // A missing or damaged updatedAt is read as 0 and replaced by createdAt, so an early card
    // created at 5 also counts as updated at 5.
    if (id) records.set(id, { id, ...read(fields), createdAt, updatedAt: timeOf(fields.updatedAt) || createdAt });
  }
  return [...records.values()];
};

/**
 * Searching the known names both checks the entity and gives it its type. An entry for
 * "unheard-of" gives null.
 */
const readRef = (entry: unknown): RecordRef | null => {
  const { entity, id } = plainObject(entry);
  const known = syncedEntities.find((name) => name === entity);
  return known && typeof id === "string" && id ? { entity: known, id } : null;
};

/**
 * Keeps null apart from empty text, which stays as it is. Other values become text, so 7 gives
 * "7".
 */
const textOrNull = (value: unknown): string | null => (value === null || value === undefined ? null : String(value));

/**
 * The step through Number matters for text: "0" gives false, though as a string it would be
 * truthy. A missing value becomes NaN and so false.
 */
const flagOf = (value: unknown): boolean => Boolean(Number(value));

/**
 * Takes a list or its JSON text. Anything else, such as "{}" or null, gives an empty list.
 */
const listOf = (value: unknown): readonly unknown[] => {
  const list = typeof value === "string" ? parseJson(value) : value;
  return Array.isArray(list) ? list : [];
};

/**
 * All or nothing: {"x":1} without y gives null, because half a position is of no use. Further keys
 * of the object are not removed.
 */
const numbersOf = <Field extends string>(
  value: unknown,
  ...fields: readonly Field[]
): Readonly<Record<Field, number>> | null => {
  const object = plainObjectFrom(value);
  return object && hasNumbers(object, fields) ? object : null;
};

/**
 * Number.isFinite does not convert, so the text "3" is refused, as are NaN and a missing field.
 */
const hasNumbers = <Field extends string>(
  object: PlainObject,
  fields: readonly Field[],
): object is Readonly<Record<Field, number>> => fields.every((field) => Number.isFinite(object[field]));

const timesOf = (value: unknown): Readonly<Record<string, number>> =>
  Object.fromEntries(Object.entries(plainObject(value)).filter(isTimeEntry));

/**
 * Of theme "late", language 5 and systemPrompt 1e300, only language passes. Text is not converted,
 * so "5" would fail too.
 */
const isTimeEntry = (entry: [string, unknown]): entry is [string, number] => Number.isSafeInteger(entry[1]);
