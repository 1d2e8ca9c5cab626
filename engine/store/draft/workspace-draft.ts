/*
 * Holds a workspace in editable form between one state and the next. The constructor puts the
 * lists into record tables and takes the other fields over as they are; callers change these, and
 * `toState` puts them together again. Records, outbox entries and tombstones sit in separate
 * tables, tied by entity and id, so changing a record queues nothing by itself. Settings and their
 * times are replaced, not written into, because a change is recognized by identity.
 */
import { keyOf, nextMutationTime, redeleted, requeued } from "../records/mutation-log.ts";
import { type SettingKey, type Settings, withSettings } from "../records/settings.ts";
import type {
  Canvas,
  Memory,
  Node,
  OutboxEntry,
  Provider,
  ProviderSecretMeta,
  SyncedEntity,
  Tombstone,
  WorkspaceState,
} from "../records/workspace-state.ts";
import { RecordTable } from "./record-table.ts";

/**
 * A workspace opened up for a job that touches many records: opening it at start, binding it to an account, merging what
 * the cloud sent. The draft alone changes; `toState` returns the outcome, which shares all that stayed the same.
 */
export class WorkspaceDraft {
  readonly canvases: RecordTable<Canvas>;
  readonly nodes: RecordTable<Node>;
  readonly providers: RecordTable<Provider>;
  readonly providerSecrets: RecordTable<ProviderSecretMeta>;
  readonly memories: RecordTable<Memory>;
  readonly outbox: RecordTable<OutboxEntry>;
  readonly tombstones: RecordTable<Tombstone>;
  /**
   * This starts as the original state's own object, so assign a new one: writing into it would
   * alter the original and go unnoticed by `toState`.
   */
  settings: Settings;
  settingsUpdatedAt: Readonly<Record<string, number>>;
  boundUserId: string | null;
  syncInitialized: boolean;
  lastMutationAt: number;
  readonly #original: WorkspaceState;

  constructor(state: WorkspaceState) {
    this.#original = state;
    this.canvases = new RecordTable(state.canvases, idOf);
    this.nodes = new RecordTable(state.nodes, idOf);
    this.providers = new RecordTable(state.providers, idOf);
    // Secrets are filed under their provider's id, so a provider has at most one here, and that id
    // also names them in the outbox.
    this.providerSecrets = new RecordTable(state.providerSecrets, (meta) => meta.providerId);
    this.memories = new RecordTable(state.memories, idOf);
    this.outbox = new RecordTable(state.outbox, keyOf);
    this.tombstones = new RecordTable(state.tombstones, keyOf);
    this.settings = state.settings;
    this.settingsUpdatedAt = state.settingsUpdatedAt;
    this.boundUserId = state.boundUserId;
    this.syncInitialized = state.syncInitialized;
    this.lastMutationAt = state.lastMutationAt;
  }

  /** The original state itself when nothing changed. */
  toState(): WorkspaceState {
    const state: WorkspaceState = {
      ...this.#original,
      canvases: this.canvases.list(),
      nodes: this.nodes.list(),
      providers: this.providers.list(),
      providerSecrets: this.providerSecrets.list(),
      memories: this.memories.list(),
      outbox: this.outbox.list(),
      tombstones: this.tombstones.list(),
      settings: this.settings,
      settingsUpdatedAt: this.settingsUpdatedAt,
      boundUserId: this.boundUserId,
      syncInitialized: this.syncInitialized,
      lastMutationAt: this.lastMutationAt,
    };
    // Identity is enough, since an untouched table lists its original array. A record that was
    // added and deleted again still counts as a change.
    const isChanged = (Object.keys(state) as (keyof WorkspaceState)[]).some(
      (key) => state[key] !== this.#original[key],
    );
    return isChanged ? state : this.#original;
  }

  cardsOfCanvas(canvasId: string): readonly Node[] {
    return this.nodes.where(canvasIdOf, canvasId);
  }

  /** All below the card, but not the card itself, also when cards name each other as parents. */
  descendantsOf(nodeId: string): readonly Node[] {
    const below = new Map<string, Node>();
    const visit = (id: string): void => {
      for (const child of this.nodes.where(parentIdOf, id)) if (child.id !== nodeId) below.set(child.id, child);
    };
    visit(nodeId);
    // A map's loop also reaches keys added while it runs, so this goes down level by level.
    // Setting a known key again does not bring it back, which ends cycles. If B is below A, C
    // below B and A below C, starting at A adds B, then C, then skips A: the result is B, C.
    for (const id of below.keys()) visit(id);
    return [...below.values()];
  }

  nextMutationTime(): number {
    // Without `this.` the name means the imported function, so the method does not call itself.
    // Its result is kept so that the new state carries the time given out last.
    this.lastMutationAt = nextMutationTime(this);
    return this.lastMutationAt;
  }

  /** The clock never falls behind a time that was seen elsewhere. */
  raiseClock(time: number): void {
    this.lastMutationAt = Math.max(this.lastMutationAt, time);
  }

  /** Sets a synced setting as of a time; it does not upload it. */
  setSetting<Key extends SettingKey>(key: Key, value: Settings[Key], updatedAt: number): void {
    this.settings = withSettings(this.settings, { [key]: value });
    // A new object with the same time would make `toState` report a change.
    if (this.settingsUpdatedAt[key] === updatedAt) return;
    this.settingsUpdatedAt = { ...this.settingsUpdatedAt, [key]: updatedAt };
  }

  /** Drops all that sync knows of a setting; its value stays. */
  forgetSetting(key: string): void {
    // The rest is a new object each time, so it is taken over only if the key had a time.
    const { [key]: updatedAt, ...remaining } = this.settingsUpdatedAt;
    if (updatedAt !== undefined) this.settingsUpdatedAt = remaining;
    this.dropOutboxEntry("settings", key);
    this.dropTombstone("settings", key);
  }

  /**
   * A record has one entry at most: a waiting one is passed through `requeued` with the new time,
   * and otherwise a fresh one is made.
   */
  enqueueOutbox(entity: SyncedEntity, id: string, at: number): void {
    const entry = this.outbox.get(keyOf({ entity, id }));
    this.outbox.set(entry ? requeued(entry, at) : { entity, id, queuedAt: at });
  }

  /** Queues every record, settings aside, as of its own change. */
  queueAllRecords(): void {
    for (const { id, updatedAt } of this.canvases.list()) this.enqueueOutbox("canvases", id, updatedAt);
    for (const { id, updatedAt } of this.nodes.list()) this.enqueueOutbox("nodes", id, updatedAt);
    for (const { id, updatedAt } of this.providers.list()) this.enqueueOutbox("providers", id, updatedAt);
    for (const meta of this.providerSecrets.list()) {
      this.enqueueOutbox("provider_secrets", meta.providerId, meta.updatedAt);
    }
    for (const { id, updatedAt } of this.memories.list()) this.enqueueOutbox("memories", id, updatedAt);
  }

  dropOutboxEntry(entity: SyncedEntity, id: string): boolean {
    return this.outbox.delete(keyOf({ entity, id }));
  }

  /**
   * A deletion replaces a waiting upload, so the outbox entry goes first. The record itself stays
   * in its table until the caller deletes it there.
   */
  addTombstone(entity: SyncedEntity, id: string, at: number, queued = true): void {
    this.dropOutboxEntry(entity, id);
    const entry = this.tombstones.get(keyOf({ entity, id }));
    this.tombstones.set(entry ? redeleted(entry, at, queued) : { entity, id, deletedAt: at, queued });
  }

  dropTombstone(entity: SyncedEntity, id: string): boolean {
    return this.tombstones.delete(keyOf({ entity, id }));
  }

  tombstone(entity: SyncedEntity, id: string): Tombstone | undefined {
    return this.tombstones.get(keyOf({ entity, id }));
  }
}

/**
 * These stay single shared functions because `where` files its index under the function itself;
 * one written inline would build another index at each call.
 */
const canvasIdOf = (node: Node): string => node.canvasId;
const parentIdOf = (node: Node): string | null => node.parentId;
const idOf = (record: { readonly id: string }): string => record.id;
