/*
 * Keeps a workspace state in memory and hands it to plain operations, which either read it or
 * return the next one. Ordinary reads wait for the last write, then look at the current state;
 * those that also need keys from the vault check afterwards that the keys are still the same.
 * Writes take a turn in one queue and end in `#commit`, which computes the next state, saves it,
 * and only then puts it in place. Portions of a cloud merge take turns in the same queue, but
 * reads are not told to wait for them. Operations that touch API keys run inside `withKeyChanges`,
 * so that vault and state change together.
 */
import { workspaceFailures } from "#engine/language/failures/workspace-failures.ts";
import { builtInProviderIds, legacyBuiltInProviderId } from "#engine/models/built-in/provider-table.ts";
import type { ProviderConfig } from "#engine/models/provider-config.ts";
import { createSerialQueue } from "#engine/shared/async.ts";
import { attemptAction } from "#engine/shared/attempt-action.ts";
import type { AttachmentIssue, CanvasView } from "#engine/shared/event-hub.ts";
import { failureText } from "#engine/shared/failures.ts";
import { bindToAccount, queueEverything } from "../cloud/account-binding.ts";
import { type CloudMergeResult, mergeCloudSnapshot } from "../cloud/cloud-merge.ts";
import type { CanvasRow, SettingRow } from "../cloud/cloud-row.ts";
import { mergeInPortions } from "../cloud/merge-portions.ts";
import type { CloudSnapshot } from "../cloud/merge-state.ts";
import type { PulledRow } from "../cloud/pulled-rows.ts";
import * as receipts from "../cloud/setting-mergers.ts";
import * as sync from "../cloud/sync-snapshot.ts";
import { type KeyChanges, withKeyChanges } from "../keys/key-changes.ts";
import { removeStrayKeys } from "../keys/key-reconciliation.ts";
import type { KeyVault } from "../keys/key-vault.ts";
import type { CardAttachment } from "../records/attachment-record.ts";
import { type Change, nextMutationTime } from "../records/mutation-log.ts";
import type { MemoryView, NodeView, ProviderView } from "../records/record-views.ts";
import type { Settings } from "../records/settings.ts";
import type { OutboxEntry, Tombstone, WorkspaceState } from "../records/workspace-state.ts";
import * as canvases from "./canvas-operations.ts";
import * as cards from "./card-operations.ts";
import * as subtrees from "./card-subtrees.ts";
import * as memories from "./memory-operations.ts";
import * as modelCache from "./model-cache-operations.ts";
import { repairOnOpen } from "./open-repairs.ts";
import * as providers from "./provider-operations.ts";
import * as settings from "./settings-operations.ts";
import type { StateStorage } from "./state-storage.ts";

/**
 * The single owner of one account's workspace. Changes run one after the other: each sees all that came before it, and is
 * saved before it counts. One that fails changes nothing, in memory or on disk.
 *
 * The operations themselves are functions from one state to the next, in the files beside this one.
 */
export class WorkspaceRepository {
  readonly #storage: StateStorage;
  readonly #vault: KeyVault;
  /**
   * Shared by local writes and cloud merges. While a job has its turn, no other commit can replace
   * `#state` between the reading of it and the save.
   */
  readonly #enqueue = createSerialQueue();
  /** Settles with the last write that reading waits for. */
  #written: Promise<unknown> = Promise.resolve();
  /**
   * To be replaced as a whole, not edited in place. `#commit` and `#readWithKeys` detect changes
   * by comparing references, so an edit inside the object would go unnoticed and unsaved.
   */
  #state: WorkspaceState;
  /** What the storage holds: the same, but for the repairs of a start until the first change after it. */
  #stored: WorkspaceState;

  /** Cards begun since the start. The turns of those that still wait for their answers run on this device. */
  readonly #runningCards = new Set<string>();

  /**
   * Called by `open` alone, after loading and repairing. `state` and `stored` are the same object
   * unless repairs are still waiting to be saved.
   */
  private constructor(state: WorkspaceState, stored: WorkspaceState, storage: StateStorage, vault: KeyVault) {
    this.#state = state;
    this.#stored = stored;
    this.#storage = storage;
    this.#vault = vault;
  }

  /**
   * Loads, repairs, saves if the repairs touched keys, and only then builds the repository. Two
   * cleanups of the vault start on the way and may still be running when the caller gets the
   * result.
   */
  static async open({ storage }: { readonly storage: StateStorage }, vault: KeyVault): Promise<WorkspaceRepository> {
    const loaded = await storage.load();
    const { state, stored } = await withKeyChanges(vault, async (keys) => {
      const repaired = await repairOnOpen(loaded, keys);
      // The vault has changed with these. Every start makes all other repairs alike, and none has to wait for the first
      // save, which writes the whole workspace.
      const changesKeys =
        repaired.providers !== loaded.providers || repaired.providerSecrets !== loaded.providerSecrets;
      // Saved inside the callback, so that `withKeyChanges` learns of a failed save before it is
      // done with the keys.
      if (changesKeys) await storage.save(loaded, repaired);
      // With `loaded` kept as `stored`, the first later commit saves the step from `loaded` to its
      // own result, and that step includes the repairs. Giving `repaired` here without having
      // saved it would claim that the storage holds something it does not.
      return { state: repaired, stored: changesKeys ? repaired : loaded };
    });
    // Nothing waits for these two. The second are left by versions that kept keys for the built-in providers.
    void attemptAction("清理未保存完的 API Key", () => removeStrayKeys(state, vault));
    // The deletions all start at once. A failure of one makes the whole attempt fail, but does not
    // stop the others.
    void attemptAction("清理内置 Provider 的旧 Key", () =>
      Promise.all([...builtInProviderIds, legacyBuiltInProviderId].map((id) => vault.deleteAll(id))),
    );
    return new WorkspaceRepository(state, stored, storage, vault);
  }

  /** Sees all that was written before. A merge from the cloud may take long: reading does not wait for it. */
  async read<Result>(reader: (state: WorkspaceState) => Result): Promise<Result> {
    // This wait does not reject, even if the write failed: the reader then sees the state without
    // that write. `#state` is taken after the wait, and as the reader is synchronous, no commit
    // can come in while it runs.
    await this.#written;
    return reader(this.#state);
  }

  /** Runs a change with one fresh time stamp for all that it touches. */
  mutate<Result>(change: (state: WorkspaceState, at: number) => Change<Result>): Promise<Result> {
    // The commit is wrapped in a function, so that state and time stamp are taken when its turn
    // comes and not when `mutate` is called. Two calls made together thus build on each other.
    return this.#write(() => this.#commit(change));
  }

  listCanvases(): Promise<readonly CanvasView[]> {
    return this.read(canvases.listCanvases);
  }

  isCanvasEmpty(canvasId: string): Promise<boolean> {
    return this.read((state) => canvases.isCanvasEmpty(state, canvasId));
  }

  getPendingAutoCanvasName(canvasId: string): Promise<string | null> {
    return this.read((state) => canvases.getPendingAutoCanvasName(state, canvasId));
  }

  createCanvas(title?: string): Promise<CanvasView> {
    return this.mutate((state, at) => canvases.createCanvas(state, at, title));
  }

  renameCanvas(canvasId: string, title: string): Promise<CanvasView> {
    return this.mutate((state, at) => canvases.renameCanvas(state, at, canvasId, title));
  }

  commitAutoCanvasName(name: canvases.AutoCanvasName): Promise<CanvasView | null> {
    return this.mutate((state, at) => canvases.commitAutoCanvasName(state, at, name));
  }

  /** Returns the ids of the cards that went with it. */
  deleteCanvas(canvasId: string): Promise<readonly string[]> {
    return this.mutate((state, at) => canvases.deleteCanvas(state, at, canvasId));
  }

  clearLayout(canvasId: string): Promise<void> {
    return this.mutate((state, at) => canvases.clearLayout(state, at, canvasId));
  }

  /**
   * This and the next two setters share one operation, and each names a single option. Here `true`
   * becomes `{ webSearch: true }`, with no word about the other options.
   */
  setCanvasWebSearch(canvasId: string, webSearch: boolean): Promise<CanvasView> {
    return this.mutate((state, at) => canvases.setCanvasOption(state, at, canvasId, { webSearch }));
  }

  setCanvasResponseMedia(canvasId: string, responseMediaEnabled: boolean): Promise<CanvasView> {
    return this.mutate((state, at) => canvases.setCanvasOption(state, at, canvasId, { responseMediaEnabled }));
  }

  setCanvasThinking(canvasId: string, thinkingEnabled: boolean): Promise<CanvasView> {
    return this.mutate((state, at) => canvases.setCanvasOption(state, at, canvasId, { thinkingEnabled }));
  }

  getTree(canvasId: string): Promise<readonly NodeView[]> {
    return this.read((state) => cards.getTree(state, canvasId));
  }

  getNode(nodeId: string): Promise<NodeView | undefined> {
    return this.read((state) => cards.getNode(state, nodeId));
  }

  getCompletionSummary(): Promise<readonly cards.CompletionSummaryItem[]> {
    return this.read(cards.getCompletionSummary);
  }

  getNodeVersions(): Promise<cards.NodeVersions> {
    return this.read(cards.getNodeVersions);
  }

  /** Whether a record of that id was deleted, here or elsewhere. */
  isDeleted(id: string): Promise<boolean> {
    // Compares ids alone, and answers true for as long as the state keeps a tombstone with this
    // id.
    return this.read(({ tombstones }) => tombstones.some((tombstone) => tombstone.id === id));
  }

  getDeletedNodeIds(): Promise<readonly string[]> {
    return this.read(cards.getDeletedNodeIds);
  }

  allAttachmentRefs(): Promise<readonly CardAttachment[]> {
    return this.read(cards.allAttachmentRefs);
  }

  attachmentRefsForNodes(nodeIds: ReadonlySet<string>): Promise<readonly CardAttachment[]> {
    return this.read((state) => cards.attachmentRefsForNodes(state, nodeIds));
  }

  attachmentLocations(files: ReadonlySet<string>): Promise<readonly AttachmentIssue[]> {
    return this.read((state) => cards.attachmentLocations(state, files));
  }

  createNode(card: cards.NewCard): Promise<NodeView> {
    return this.mutate((state, at) => {
      const change = cards.createNode(state, at, card);
      // Noted while the change is computed, before it is saved, so a merge that runs after this
      // write already finds the card in the set. Nothing in this class takes an id out again: it
      // tells which cards were begun here, not which are still waiting.
      this.#runningCards.add(change.result.id);
      return change;
    });
  }

  updateManualNodeContent(nodeId: string, text: string): Promise<NodeView> {
    return this.mutate((state, at) => cards.updateManualNodeContent(state, at, nodeId, text));
  }

  /** False when the card is gone, like the two below. */
  updateAssistant(nodeId: string, answer: cards.AnswerText): Promise<boolean> {
    return this.mutate((state, at) => cards.updateAssistant(state, at, nodeId, answer));
  }

  finishNode(nodeId: string, answer: cards.FinishedAnswer): Promise<boolean> {
    return this.mutate((state, at) => cards.finishNode(state, at, nodeId, answer));
  }

  /** `error` is null for a turn that the user has stopped. */
  failNode(nodeId: string, answer: cards.AnswerText, error: string | null): Promise<boolean> {
    return this.mutate((state, at) => cards.failNode(state, at, nodeId, answer, error));
  }

  enrichNodeResponseMedia(nodeId: string, found: cards.FoundMedia): Promise<NodeView | null> {
    return this.mutate((state, at) => cards.enrichNodeResponseMedia(state, at, nodeId, found));
  }

  setPositions(canvasId: string, placements: readonly cards.CardPlacement[]): Promise<void> {
    return this.mutate((state, at) => cards.setPositions(state, at, canvasId, placements));
  }

  /**
   * Position and size go through the same operation, each leaving the other out. Whatever
   * `placeNode` reports is dropped here.
   */
  async updatePosition(nodeId: string, x: number, y: number): Promise<void> {
    await this.mutate((state, at) => cards.placeNode(state, at, nodeId, { position: { x, y } }));
  }

  async updateSize(nodeId: string, width: number, height: number): Promise<void> {
    await this.mutate((state, at) => cards.placeNode(state, at, nodeId, { size: { width, height } }));
  }

  ancestorIds(nodeId: string): Promise<readonly string[]> {
    return this.read((state) => subtrees.ancestorPath(state.nodes, nodeId).map(({ id }) => id));
  }

  ancestorTurns(nodeId: string): Promise<readonly subtrees.AncestorTurn[]> {
    return this.read((state) => subtrees.ancestorTurns(state.nodes, nodeId));
  }

  subtreeIds(nodeId: string): Promise<readonly string[]> {
    return this.read((state) => [...subtrees.subtreeIds(state.nodes, nodeId)]);
  }

  /** Takes its turn among the writes: a deletion asked for right after it deletes just what it holds. */
  snapshotSubtree(rootId: string, withCanvas?: boolean): Promise<subtrees.SubtreeSnapshot> {
    // Gives back the very state it got, so `#commit` finds nothing to save and leaves
    // `lastMutationAt` alone. Only the place in the queue is wanted.
    return this.mutate((state) => ({ state, result: subtrees.snapshotSubtree(state, rootId, withCanvas) }));
  }

  deleteSubtree(rootId: string, dropEmptiedCanvas?: boolean): Promise<readonly string[]> {
    return this.mutate((state, at) => subtrees.deleteSubtree(state, at, rootId, dropEmptiedCanvas));
  }

  restoreSubtree(snapshot: subtrees.SubtreeSnapshot): Promise<readonly NodeView[]> {
    return this.mutate((state, at) => subtrees.restoreSubtree(state, at, snapshot));
  }

  listProviders(): Promise<readonly ProviderView[]> {
    return this.#readWithKeys((state) => providers.listProviders(state, this.#vault));
  }

  /** `onStart` is told when all that was written before is there. */
  async getProviderConfig(providerId: string, onStart?: () => void): Promise<ProviderConfig | undefined> {
    // `#readWithKeys` waits as well, but `onStart` has to be called between the waiting and the
    // reading. The second wait covers a write that was asked for in the meantime.
    await this.#written;
    try {
      // Called here and not in the reader, which may run more than once. An error it throws must
      // not cost the caller the configuration.
      onStart?.();
    } catch {
      // It only measures.
    }
    return this.#readWithKeys((state) => providers.getProviderConfig(state, this.#vault, providerId));
  }

  saveProvider(request: providers.ProviderSaveRequest): Promise<ProviderView> {
    return this.#writeWithKeys((state, at, keys) => providers.saveProvider(state, at, keys, request));
  }

  deleteProvider(providerId: string): Promise<void> {
    // The `async` gives the promise that `ChangeWithKeys` asks for, and turns an error thrown by
    // the operation into a rejection.
    return this.#writeWithKeys(async (state, at, keys) => providers.deleteProvider(state, at, keys, providerId));
  }

  getCachedBundledProviderModels(): Promise<modelCache.BundledModelLists> {
    return this.read(modelCache.getCachedBundledProviderModels);
  }

  /**
   * The default time is taken at the call, not when the write gets its turn, so waiting in the
   * queue does not make the lists look newer than they are.
   */
  saveCachedBundledProviderModels(lists: modelCache.BundledModelLists, fetchedAt = Date.now()): Promise<void> {
    return this.#update((state) => modelCache.saveCachedBundledProviderModels(state, lists, fetchedAt));
  }

  getSettings(): Promise<Settings> {
    return this.read(settings.getSettings);
  }

  setSettings(patch: Partial<Settings>): Promise<Settings> {
    return this.mutate((state, at) => settings.setSettings(state, at, patch));
  }

  getReadReceiptRow(
    userId: string,
    key: receipts.MergedSettingKey = "conversationReadReceipts",
  ): Promise<SettingRow | null> {
    return this.read((state) => receipts.getReadReceiptRow(state, userId, key));
  }

  /** True when the local value changed. */
  mergeReadReceiptRow(
    userId: string,
    row: PulledRow,
    key: receipts.MergedSettingKey = "conversationReadReceipts",
  ): Promise<boolean> {
    // The operation is not given the time of this commit. If it returns a new state, `#commit`
    // still moves `lastMutationAt` forward.
    return this.mutate((state) => receipts.mergeReadReceiptRow(state, userId, row, key));
  }

  listMemories(canvasId?: string): Promise<readonly MemoryView[]> {
    return this.read((state) => memories.listMemories(state, canvasId));
  }

  listMemoriesWithSource(canvasId?: string): Promise<readonly memories.MemoryWithSource[]> {
    return this.read((state) => memories.listMemoriesWithSource(state, canvasId));
  }

  memoryCandidates(canvasId: string, query: string): Promise<readonly memories.MemoryWithSource[]> {
    return this.read((state) => memories.memoryCandidates(state, canvasId, query));
  }

  listBranchMemories(nodeId: string): Promise<readonly memories.MemoryWithSource[]> {
    return this.read((state) => memories.listBranchMemories(state, nodeId));
  }

  countMemories(canvasId: string): Promise<number> {
    return this.read((state) => memories.countMemories(state, canvasId));
  }

  addMemory(canvasId: string, memory: memories.NewMemory): Promise<MemoryView> {
    return this.mutate((state, at) => memories.addMemory(state, at, canvasId, memory));
  }

  appendBranchMemory(nodeId: string, memory: memories.BranchMemory): Promise<void> {
    return this.mutate((state, at) => memories.appendBranchMemory(state, at, nodeId, memory));
  }

  updateMemory(memoryId: string, revision: memories.MemoryRevision): Promise<void> {
    return this.mutate((state, at) => memories.reviseMemory(state, at, memoryId, revision));
  }

  deleteMemory(memoryId: string, canvasId?: string): Promise<void> {
    // A deletion goes the way of an edit: it is a revision with `deleted` set, and `reviseMemory`
    // handles both.
    return this.updateMemory(memoryId, { text: "", deleted: true, canvasId });
  }

  clearMemories(canvasId: string): Promise<void> {
    return this.mutate((state, at) => memories.clearMemories(state, at, canvasId));
  }

  boundAccountId(): Promise<string | null> {
    return this.read((state) => state.boundUserId);
  }

  prepareSyncForUser(userId: string): Promise<void> {
    // Binding gets the key changes along with the state, so it belongs in a write with keys. The
    // time stamp is not used.
    return this.#writeWithKeys(async (state, _, keys) => ({
      state: await bindToAccount(state, keys, userId),
      result: undefined,
    }));
  }

  enqueueFullPush(): Promise<void> {
    return this.#update(queueEverything);
  }

  getSyncSnapshot(userId: string): Promise<sync.SyncSnapshot> {
    return this.#readWithKeys((state) => sync.getSyncSnapshot(state, this.#vault, userId));
  }

  getQueuedTombstones(userId: string): Promise<readonly Tombstone[]> {
    return this.read((state) => sync.getQueuedTombstones(state, userId));
  }

  async clearPushedRows(pushed: readonly OutboxEntry[]): Promise<void> {
    // An empty list takes no turn in the queue and resolves at once. Otherwise the change runs on
    // the state of its turn, which may hold entries queued since the push; that is why it is told
    // which ones were pushed.
    if (pushed.length > 0) await this.#update((state) => sync.clearPushedRows(state, pushed));
  }

  async clearPushedTombstones(pushed: readonly Tombstone[]): Promise<void> {
    if (pushed.length > 0) await this.#update((state) => sync.clearPushedTombstones(state, pushed));
  }

  markProviderSecretSeeded(providerId: string, updatedAt: number): Promise<void> {
    return this.#update((state) => sync.markProviderSecretSeeded(state, providerId, updatedAt));
  }

  getRemoteStartCanvas(userId: string, canvasId: string): Promise<CanvasRow> {
    return this.read((state) => sync.getRemoteStartCanvas(state, userId, canvasId));
  }

  /** The signal may end the merge of a large pull halfway; the next pull then brings the rest. */
  applyCloudSnapshot(snapshot: CloudSnapshot, userId: string, signal?: AbortSignal): Promise<CloudMergeResult> {
    // Each portion is a commit of its own, with its own save. Writes of the user can take their
    // turn between two portions, and what was merged before a failure or an abort stays.
    return mergeInPortions(snapshot, async (portion, deletions) => {
      // Checked before the portion joins the queue. One that already waits there or runs is
      // finished, so an abort does not cut a portion in two.
      signal?.throwIfAborted();
      // Uses the queue directly and not `#write`, which would set `#written` and make reads wait
      // for the merge.
      return this.#enqueue(() =>
        this.#commitWithKeys((state, _, keys) =>
          mergeCloudSnapshot(state, keys, userId, portion, { deletions, runningCards: this.#runningCards }),
        ),
      );
    });
  }

  /** To be called when all cards are here that the cloud had. `emptied` is from before it was asked for them. */
  dropEmptiedCanvases(emptied: WorkspaceState["emptiedCanvases"]): Promise<void> {
    return this.#update((state) => canvases.dropEmptiedCanvases(state, emptied));
  }

  /**
   * For operations that return just a state and need no time stamp. One that returns the state it
   * was given causes no save.
   */
  #update(change: (state: WorkspaceState) => WorkspaceState): Promise<void> {
    return this.mutate((state) => ({ state: change(state), result: undefined }));
  }

  /**
   * `withKeyChanges` starts only when the turn has come, so the key changes of two writes do not
   * mix.
   */
  #writeWithKeys<Result>(change: ChangeWithKeys<Result>): Promise<Result> {
    return this.#write(() => this.#commitWithKeys(change));
  }

  /**
   * Must set `#written` before it returns: a read asked for right after a write then waits for it.
   * As jobs run in order, waiting for the last one covers those before it, including a merge
   * portion that was queued earlier.
   */
  #write<Result>(job: () => Promise<Result>): Promise<Result> {
    const outcome = this.#enqueue(job);
    // The caller gets the failure through `outcome`. Reads wait for this copy that swallows it;
    // without the `catch`, one failed write would make reads reject until the next write.
    this.#written = outcome.catch(() => undefined);
    return outcome;
  }

  /** Reads once more when keys were replaced meanwhile: the ones it asked for may have gone from the vault. */
  async #readWithKeys<Result>(reader: (state: WorkspaceState) => Promise<Result>): Promise<Result> {
    await this.#written;
    // Kept for the comparison below. The vault answers asynchronously, so unlike in `read`, a
    // commit may replace `#state` while the reader runs.
    const state = this.#state;
    const result = await reader(state);
    // Only a new `providerSecrets` object counts, so a card saved meanwhile causes no second
    // round. If the reader began with secrets A and a provider was saved with secrets B, the
    // result is dropped and all starts over, with the wait for `#written`.
    return state.providerSecrets === this.#state.providerSecrets ? result : this.#readWithKeys(reader);
  }

  #commitWithKeys<Result>(change: ChangeWithKeys<Result>): Promise<Result> {
    // Takes no turn itself, so it must be called from a queued job. The save is part of the
    // callback: `withKeyChanges` sees whether it succeeded.
    return withKeyChanges(this.#vault, (keys) => this.#commit((state, at) => change(state, at, keys)));
  }

  /**
   * Must run inside a queued job. It reads `#state` several times across two waits, and another
   * commit in between would be overwritten.
   */
  async #commit<Result>(
    change: (state: WorkspaceState, at: number) => Change<Result> | Promise<Change<Result>>,
  ): Promise<Result> {
    const at = nextMutationTime(this.#state);
    const { state, result } = await change(this.#state, at);
    // The same object back means that nothing changed: no save, and `lastMutationAt` stays as it
    // is.
    if (state === this.#state) return result;
    // The operation may have raised `lastMutationAt` itself, and that must not be turned back.
    // With `at` 1000, a returned 1200 stays 1200, while a returned 900 becomes 1000.
    const next = { ...state, lastMutationAt: Math.max(state.lastMutationAt, at) };
    // Starts from `#stored` and not `#state`, as repairs made on opening may not be saved yet. A
    // failure leaves through here, before the two assignments below, so both fields keep their old
    // values. A full storage gets a message of its own, with the first error as its cause.
    await this.#storage.save(this.#stored, next).catch((error: unknown) => {
      throw isStorageFull(error) ? new Error(failureText(workspaceFailures.storageFull), { cause: error }) : error;
    });
    // Replaced only after the save. A read that comes during the save of a merge portion still
    // gets the previous state.
    this.#state = next;
    this.#stored = next;
    return result;
  }
}

/**
 * Unlike a change given to `mutate`, it returns a promise and is handed `keys`, through which it
 * changes the vault.
 */
type ChangeWithKeys<Result> = (state: WorkspaceState, at: number, keys: KeyChanges) => Promise<Change<Result>>;

/** Browsers and phones have their own words for it. */
const isStorageFull = (error: unknown): boolean =>
  error instanceof Error &&
  (error.name === "QuotaExceededError" ||
    /\b(?:database or disk is full|SQLITE_FULL|no space left)\b/i.test(error.message));
