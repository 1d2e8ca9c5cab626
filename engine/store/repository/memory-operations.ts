import { workspaceFailures } from "#engine/language/failures/workspace-failures.ts";
import { clipUnits } from "#engine/shared/clip-text.ts";
import { createError } from "#engine/shared/failures.ts";
import { newId } from "#engine/shared/identifiers.ts";
import {
  latestMemories,
  type MemoryBranchMeta,
  type MemoryScope,
  memoryScope,
  memoryTextLimit,
  memoryVersion,
  parseMemoryMeta,
  rankMemoriesByKeywords,
  validateMemorySummary,
} from "../records/memory-versions.ts";
import { type Change, enqueueOutbox } from "../records/mutation-log.ts";
import { type MemoryView, toMemoryView } from "../records/record-views.ts";
import { withStorableTexts } from "../records/storable-text.ts";
import type { Memory, WorkspaceState } from "../records/workspace-state.ts";
import { requireCanvas } from "./canvas-operations.ts";

export interface MemoryWithSource extends Memory {
  readonly sourceCanvasId: string;
}

export const listMemories = (state: WorkspaceState, canvasId?: string): readonly MemoryView[] =>
  listMemoriesWithSource(state, canvasId).map(toMemoryView);

export const listMemoriesWithSource = (state: WorkspaceState, canvasId?: string): readonly MemoryWithSource[] =>
  latestMemories(state.memories, canvasId).map(withSource);

/** The memories that may matter for a new message, best first. */
export const memoryCandidates = (state: WorkspaceState, canvasId: string, query: string): readonly MemoryWithSource[] =>
  rankMemoriesByKeywords(state.memories, canvasId, query).map(withSource);

/** The memories that count for a card. */
export const listBranchMemories = (state: WorkspaceState, nodeId: string): readonly MemoryWithSource[] => {
  const node = state.nodes.find(({ id }) => id === nodeId);
  return node ? listMemoriesWithSource(state, node.canvasId) : [];
};

/** All records of a canvas, each version and deleted ones too. */
export const countMemories = (state: WorkspaceState, canvasId: string): number =>
  state.memories.filter((memory) => memory.canvasId === canvasId).length;

export interface NewMemory {
  readonly text: string;
  readonly sourceNodeId?: string | null;
  readonly summary?: string;
}

export const addMemory = (
  state: WorkspaceState,
  at: number,
  canvasId: string,
  { text, sourceNodeId = null, summary }: NewMemory,
): Change<MemoryView> => {
  requireCanvas(state, canvasId);
  const content = requireContent(text);
  if (sourceNodeId && !state.nodes.some((node) => node.id === sourceNodeId && node.canvasId === canvasId)) {
    throw createError(workspaceFailures.memorySourceMissing);
  }
  const meta: MemoryBranchMeta = {
    format: 2,
    key: newId(),
    version: 1,
    deleted: false,
    scope: "canvas",
    summary: validateMemorySummary(content, summary),
  };
  const memory = newMemory(at, { content, canvasId, sourceNodeId }, meta);
  return { state: appendMemories(state, at, [memory]), result: toMemoryView(memory) };
};

export interface BranchMemory {
  readonly text: string;
  /** The version that this one follows; scope and project are then its own. */
  readonly baseId?: string;
  readonly deleted?: boolean;
  readonly scope?: MemoryScope;
  readonly project?: string;
  readonly summary?: string;
}

/**
 * Writes what the app itself remembers of a finished turn. It comes late and unasked: when the card or the memory have
 * changed meanwhile, nothing happens.
 */
export const appendBranchMemory = (
  state: WorkspaceState,
  at: number,
  nodeId: string,
  { text, baseId, deleted = false, summary, ...target }: BranchMemory,
): Change<void> => {
  const refused = { state, result: undefined };
  const node = state.nodes.find(({ id }) => id === nodeId);
  if (node?.status !== "streaming" && node?.status !== "done") return refused;
  const base = baseId ? latestMemories(state.memories, node.canvasId, true).find(({ id }) => id === baseId) : undefined;
  const content = memoryContent(text);
  if (baseId ? !base : deleted) return refused;
  if (!content && !deleted) return refused;

  const baseMeta = parseMemoryMeta(base?.branchJson);
  const scope = base ? memoryScope(base) : (target.scope ?? "canvas");
  const project = clipUnits((base ? baseMeta?.project : target.project)?.trim() ?? "", 120);
  if (scope === "project" && !project) return refused;
  const id = newId();
  const canvasId = base && scope === "canvas" ? base.canvasId : node.canvasId;
  const meta: MemoryBranchMeta = {
    format: 2,
    ...(base ? nextVersion(base) : { key: id, version: 1 }),
    deleted,
    summary: deleted ? "" : validateMemorySummary(content, summary),
    scope,
    ...(scope === "project" && { project }),
  };
  const memory = newMemory(at, { id, content, canvasId, sourceNodeId: nodeId }, meta);
  return { state: appendMemories(state, at, [memory]), result: undefined };
};

export interface MemoryRevision {
  readonly text: string;
  readonly deleted?: boolean;
  /** Where the revision is made; memories of projects and of the user move there. */
  readonly canvasId?: string;
  readonly summary?: string;
}

export const reviseMemory = (
  state: WorkspaceState,
  at: number,
  memoryId: string,
  { text, deleted = false, canvasId, summary }: MemoryRevision,
): Change<void> => {
  const revised = latestMemories(state.memories).find(({ id }) => id === memoryId);
  if (!revised) throw createError(workspaceFailures.memoryChanged);
  const content = deleted ? "" : requireContent(text);
  const scope = memoryScope(revised);
  const project = parseMemoryMeta(revised.branchJson)?.project;
  const moves = scope !== "canvas" && state.canvases.some(({ id }) => id === canvasId);
  const meta: MemoryBranchMeta = {
    format: 2,
    ...nextVersion(revised),
    deleted,
    summary: deleted ? "" : validateMemorySummary(content, summary),
    scope,
    ...(project !== undefined && { project }),
  };
  const target = moves && canvasId ? canvasId : revised.canvasId;
  const memory = newMemory(at, { content, canvasId: target, sourceNodeId: null }, meta);
  return { state: appendMemories(state, at, [memory]), result: undefined };
};

/** Forgets what belongs to the canvas alone. */
export const clearMemories = (state: WorkspaceState, at: number, canvasId: string): Change<void> => {
  const cleared = latestMemories(state.memories, canvasId).filter((memory) => memoryScope(memory) === "canvas");
  const versions = cleared.map((memory, index) => {
    const meta: MemoryBranchMeta = { format: 2, ...nextVersion(memory), deleted: true, scope: "canvas" };
    return newMemory(at + index, { content: "", canvasId, sourceNodeId: memory.sourceNodeId }, meta);
  });
  return { state: appendMemories(state, at, versions), result: undefined };
};

const withSource = (memory: Memory): MemoryWithSource => ({ ...memory, sourceCanvasId: memory.canvasId });

const memoryContent = (text: string): string => clipUnits(text.trim(), memoryTextLimit);

const requireContent = (text: string): string => {
  const content = memoryContent(text);
  if (!content) throw createError(workspaceFailures.memoryEmpty);
  return content;
};

const nextVersion = (memory: Memory): Pick<MemoryBranchMeta, "key" | "version"> => {
  const { key, version } = memoryVersion(memory);
  return { key, version: version + 1 };
};

const newMemory = (
  at: number,
  fields: Pick<Memory, "content" | "canvasId" | "sourceNodeId"> & { readonly id?: string },
  meta: MemoryBranchMeta,
): Memory =>
  withStorableTexts({ id: newId(), ...fields, branchJson: JSON.stringify(meta), createdAt: at, updatedAt: at });

const appendMemories = (state: WorkspaceState, at: number, memories: readonly Memory[]): WorkspaceState =>
  enqueueOutbox(
    {
      ...state,
      memories: [...state.memories, ...memories],
      lastMutationAt: memories.at(-1)?.updatedAt ?? state.lastMutationAt,
    },
    "memories",
    memories.map(({ id }) => id),
    at,
  );
