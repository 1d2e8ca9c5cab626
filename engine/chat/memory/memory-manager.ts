import { builtInProviderIds } from "#engine/models/built-in/provider-table.ts";
import type { ProviderConfig, ResolvedProviderConfig } from "#engine/models/provider-config.ts";
import { buildManagedProvider } from "#engine/models/providers/managed-providers.ts";
import { anySignal, createSerialQueue, untilAborted, withTimeout } from "#engine/shared/async.ts";
import { warnActionFailed } from "#engine/shared/attempt-action.ts";
import { createAbortError } from "#engine/shared/errors.ts";
import { type MemoryScope, memoriesJsonForScope } from "#engine/store/records/memory-versions.ts";
import type { NodeView } from "#engine/store/records/record-views.ts";
import type { Memory } from "#engine/store/records/workspace-state.ts";
import type { WorkspaceRepository } from "#engine/store/repository/workspace-repository.ts";
import { briefAnswerTokens, type ModelClient, type PromptRequest } from "../client/model-turn.ts";
import { chooseMemoryModel, type ModelPair } from "./memory-model.ts";
import {
  type DatedTurn,
  extractionPrompt,
  type MemoryChanges,
  memoryBlock,
  readMemoryChanges,
  readSelection,
  selectionPrompt,
  type TurnTexts,
} from "./memory-prompts.ts";

export interface MemoryServices {
  readonly repo: WorkspaceRepository;
  readonly resolveProvider: (provider: ProviderConfig) => Promise<ResolvedProviderConfig>;
  readonly generate: ModelClient["generatePromptText"];
}

export interface FinishedTurn extends TurnTexts {
  readonly nodeId: string;
}

/** Cards that are about to be deleted, and their turns that wait for whether they are. */
interface StagedDeletion {
  readonly nodeIds: ReadonlySet<string>;
  readonly deferred: Map<string, FinishedTurn>;
}

type MemoryModel = Pick<PromptRequest, "provider" | "modelId" | "reasoningEffort">;

const memoryScopes: readonly MemoryScope[] = ["canvas", "project", "user"];
const memoryCallLimitMs = 120_000;
const extractionTokens = 6_000;

/**
 * The memory of an account's chats, in three layers: of a canvas, of projects and of the user. A model keeps it after each
 * turn and finds in it what matters for the next. No failure of it reaches a turn.
 */
export class MemoryManager {
  readonly #services: MemoryServices;
  readonly #queue = createSerialQueue();
  readonly #stages = new Map<string, StagedDeletion>();
  /** The turn that is being taken into memory. */
  #atWork: { readonly nodeId: string; readonly stopper: AbortController } | null = null;

  constructor(services: MemoryServices) {
    this.#services = services;
  }

  /**
   * The memories that matter for a new message, as a part of the system prompt, or null. Fails only when the signal stops
   * the turn, and then at once.
   */
  async selectForInjection(
    canvasId: string,
    userText: string,
    provider: Pick<ProviderConfig, "id">,
    modelId: string,
    signal: AbortSignal,
  ): Promise<string | null> {
    const conversation = { providerId: provider.id, modelId };
    try {
      return await withinLimit((limited) => this.#select(canvasId, userText, conversation, limited), signal);
    } catch (error) {
      // The error does not tell: a broken connection may well read "aborted".
      if (signal.aborted) throw createAbortError();
      warnActionFailed("检索聊天记忆", error);
      return null;
    }
  }

  /** Takes a finished turn into memory in the background, after those before it. */
  extractFromTurn(turn: FinishedTurn): void {
    void this.#queue(async () => {
      const stopper = new AbortController();
      this.#atWork = { nodeId: turn.nodeId, stopper };
      await this.#remember(turn, stopper.signal).catch((error) =>
        warnUnlessStopped("整理聊天记忆", error, stopper.signal),
      );
      this.#atWork = null;
    });
  }

  /** For cards that are gone: no model is kept at work on them. */
  abortForNodes(nodeIds: readonly string[]): void {
    if (this.#atWork && nodeIds.includes(this.#atWork.nodeId)) this.#atWork.stopper.abort();
  }

  /** Nothing is remembered of these cards until it is known whether they stay. */
  stageNodeDelete(stageId: string, nodeIds: readonly string[]): void {
    this.#stages.set(stageId, { nodeIds: new Set(nodeIds), deferred: new Map() });
  }

  cancelStagedNodeDelete(stageId: string, restore: boolean): void {
    const stage = this.#stages.get(stageId);
    this.#stages.delete(stageId);
    if (!restore || !stage) return;
    for (const turn of stage.deferred.values()) this.extractFromTurn(turn);
  }

  async #select(
    canvasId: string,
    userText: string,
    conversation: ModelPair,
    signal: AbortSignal,
  ): Promise<string | null> {
    const { repo, generate } = this.#services;
    const { chatMemoryEnabled } = await repo.getSettings();
    if (!chatMemoryEnabled) return null;
    const candidates = await repo.memoryCandidates(canvasId, userText);
    if (candidates.length === 0) return null;
    const model = await this.#resolveModel(conversation);
    if (!model) return null;
    signal.throwIfAborted();
    const answer = await generate({
      ...model,
      prompt: selectionPrompt(candidates, userText),
      maxOutputTokens: Math.max(briefAnswerTokens, 64 * candidates.length),
      abortSignal: signal,
    });
    const selected = readSelection(answer, candidates);
    return selected.length > 0 ? memoryBlock(selected) : null;
  }

  async #remember(turn: FinishedTurn, signal: AbortSignal): Promise<void> {
    const { repo } = this.#services;
    const [{ chatMemoryEnabled }, card] = await Promise.all([repo.getSettings(), repo.getNode(turn.nodeId)]);
    if (!chatMemoryEnabled || card?.status !== "done" || this.#deferIfStaged(turn)) return;
    const before = await repo.listBranchMemories(card.id);
    const conversation = { providerId: card.providerId, modelId: card.model };
    const model = await withinLimit(() => this.#resolveModel(conversation), signal);
    if (!model) return;
    const dated = { ...turn, askedAt: card.createdAt };
    const answers = await Promise.all(
      memoryScopes.map((scope) => this.#askForChanges(model, dated, scope, before, signal)),
    );
    signal.throwIfAborted();

    // The models took their time. What they were told may no longer be so.
    const [settings, current, after] = await Promise.all([
      repo.getSettings(),
      repo.getNode(card.id),
      repo.listBranchMemories(card.id),
    ]);
    if (!settings.chatMemoryEnabled || !isSameTurn(card, current) || this.#deferIfStaged(turn)) return;
    const isUntouched = ({ scope }: MemoryChanges): boolean =>
      memoriesJsonForScope(before, scope) === memoriesJsonForScope(after, scope);
    await this.#write(card.id, answers.filter((answer) => answer !== null).filter(isUntouched));
  }

  /** Null when the model failed or broke the protocol: the other layers do not suffer from it. */
  async #askForChanges(
    model: MemoryModel,
    turn: DatedTurn,
    scope: MemoryScope,
    memories: readonly Memory[],
    signal: AbortSignal,
  ): Promise<MemoryChanges | null> {
    const prompt = extractionPrompt(turn, scope, memories);
    const request = { ...model, prompt, maxOutputTokens: extractionTokens };
    try {
      const answer = await withinLimit((abortSignal) => this.#services.generate({ ...request, abortSignal }), signal);
      return readMemoryChanges(answer, scope, memories);
    } catch (error) {
      warnUnlessStopped(`整理聊天记忆（${scope}）`, error, signal);
      return null;
    }
  }

  /** Each entry is a version of its own. The repository drops those whose memory has changed. */
  async #write(nodeId: string, changes: readonly MemoryChanges[]): Promise<void> {
    const { repo } = this.#services;
    for (const baseId of changes.flatMap(({ remove }) => remove)) {
      await repo.appendBranchMemory(nodeId, { text: "", baseId, deleted: true });
    }
    for (const { id, content, summary } of changes.flatMap(({ update }) => update)) {
      await repo.appendBranchMemory(nodeId, { text: content, baseId: id, summary });
    }
    for (const { content, scope, project, summary } of changes.flatMap(({ add }) => add)) {
      await repo.appendBranchMemory(nodeId, { text: content, scope, project, summary });
    }
  }

  #deferIfStaged(turn: FinishedTurn): boolean {
    const stage = [...this.#stages.values()].find(({ nodeIds }) => nodeIds.has(turn.nodeId));
    stage?.deferred.set(turn.nodeId, turn);
    return stage !== undefined;
  }

  async #resolveModel(conversation: ModelPair): Promise<MemoryModel | null> {
    const { repo, resolveProvider } = this.#services;
    const [settings, lists, own] = await Promise.all([
      repo.getSettings(),
      repo.getCachedBundledProviderModels(),
      repo.listProviders(),
    ]);
    const builtIn = builtInProviderIds.map((id) => buildManagedProvider(id, lists[id]));
    const choice = chooseMemoryModel([...builtIn, ...own], settings, conversation);
    const config = choice && (await repo.getProviderConfig(choice.providerId));
    if (!config) return null;
    const { modelId, reasoningEffort } = choice;
    return { provider: await resolveProvider(config), modelId, reasoningEffort };
  }
}

/** Ends when the signal aborts or the time is over, whether or not the task heeds the signal that it gets for both. */
const withinLimit = async <Result>(
  task: (signal: AbortSignal) => Promise<Result>,
  stop: AbortSignal,
): Promise<Result> => {
  stop.throwIfAborted();
  return withTimeout((limit) => untilAborted(task(anySignal(stop, limit)), stop), memoryCallLimitMs);
};

const warnUnlessStopped = (action: string, error: unknown, stop: AbortSignal): void => {
  if (!stop.aborted) warnActionFailed(action, error);
};

const isSameTurn = (card: NodeView, current: NodeView | undefined): boolean =>
  current?.status === "done" &&
  current.userMessage === card.userMessage &&
  current.assistantMessage === card.assistantMessage;
