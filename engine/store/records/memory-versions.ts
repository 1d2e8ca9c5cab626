import { workspaceFailures } from "#engine/language/failures/workspace-failures.ts";
import { createError } from "#engine/shared/failures.ts";
import { type PlainObject, parseJson, plainObject } from "#engine/shared/plain-data.ts";
import { compareCodeUnits } from "#engine/shared/text-order.ts";
import type { Memory } from "./workspace-state.ts";

export type MemoryScope = "canvas" | "project" | "user";

/** What a memory's `branchJson` says of the version that it is. The newest version of a key is the memory. */
export interface MemoryBranchMeta {
  readonly format: 2;
  readonly key: string;
  readonly version: number;
  /** This version deletes the memory. */
  readonly deleted: boolean;
  readonly scope: MemoryScope;
  /** What searches see of it. */
  readonly summary?: string;
  /** Its name; only with the scope "project". */
  readonly project?: string;
  /** Written by other editions of the app. */
  readonly sourceCanvasRevision?: string | null;
}

type LegacyMemoryMeta = Pick<MemoryBranchMeta, "key" | "version" | "deleted">;

export const memoryTextLimit = 6_000;
export const maxSummary = 300;
const maxProject = 120;

/**
 * The newest version of each memory. With a canvas, those that count there: its own, and all of projects and of the user.
 * Deleted ones are left out unless asked for.
 */
export const latestMemories = <Row extends Memory>(
  rows: readonly Row[],
  canvasId?: string,
  includeDeleted = false,
): readonly Row[] => {
  const newest = new Map<string, { readonly row: Row; readonly meta: LegacyMemoryMeta }>();
  for (const row of rows) {
    if (canvasId !== undefined && memoryScope(row) === "canvas" && row.canvasId !== canvasId) continue;
    const meta = memoryVersion(row);
    const current = newest.get(meta.key);
    if (!current || isNewer({ row, meta }, current)) newest.set(meta.key, { row, meta });
  }
  return [...newest.values()].filter(({ meta }) => includeDeleted || !meta.deleted).map(({ row }) => row);
};

/** The memories that share a word with the query, best first. */
export const rankMemoriesByKeywords = <Row extends Memory>(
  rows: readonly Row[],
  canvasId: string,
  query: string,
  limit = Number.POSITIVE_INFINITY,
): readonly Row[] => {
  const wanted = memoryTextTokens(query);
  return latestMemories(rows, canvasId)
    .map((row) => {
      const text = `${memorySummaryText(row)} ${row.content} ${parseMemoryMeta(row.branchJson)?.project ?? ""}`;
      const words = memoryTextTokens(text);
      return { row, score: Array.from(wanted).filter((word) => words.has(word)).length };
    })
    .filter(({ score }) => score > 0)
    .sort(
      (one, other) =>
        other.score - one.score ||
        other.row.updatedAt - one.row.updatedAt ||
        compareCodeUnits(one.row.id, other.row.id),
    )
    .slice(0, limit)
    .map(({ row }) => row);
};

/** The words of a text. Chinese has no blanks between words: each pair of neighbouring characters counts as one. */
export const memoryTextTokens = (text: string): ReadonlySet<string> => {
  const runs =
    text
      .normalize("NFKC")
      .toLowerCase()
      .match(/[\p{L}\p{N}_-]+/gu) ?? [];
  return new Set(runs.flatMap((run) => (/[\u3400-\u9fff]/.test(run) ? characterPairs(run) : [run])));
};

export const memorySummaryText = (memory: Memory): string =>
  parseMemoryMeta(memory.branchJson)?.summary ?? memory.content;

/** The memories of one scope, as a model is shown them. */
export const memoriesJsonForScope = (rows: readonly Memory[], scope: MemoryScope): string =>
  JSON.stringify(
    rows
      .filter((row) => memoryScope(row) === scope)
      .map(({ id, content, branchJson }) => ({ id, content, ...parseMemoryMeta(branchJson) })),
  );

/** The summary to store: the given one, else the content itself when it is short enough. */
export const validateMemorySummary = (content: string, summary: string | undefined): string => {
  const text = (summary ?? content).trim();
  if (!text || text.length > maxSummary) throw createError(workspaceFailures.memorySummaryInvalid);
  return text;
};

export const memoryScope = (memory: Memory): MemoryScope => parseMemoryMeta(memory.branchJson)?.scope ?? "canvas";

/** Key and version of any record: one without them is a memory of its own at its first version. */
export const memoryVersion = (memory: Memory): LegacyMemoryMeta =>
  parseMemoryMeta(memory.branchJson) ??
  parseLegacyMemoryMeta(memory.branchJson) ?? { key: memory.id, version: 1, deleted: false };

export const parseMemoryMeta = (value: unknown): MemoryBranchMeta | null => {
  const fields = metaFields(value);
  const { scope, summary, project, sourceCanvasRevision } = fields;
  const version = readVersion(fields, 2);
  if (!version || !isScope(scope) || !isSummary(summary, version.deleted) || !isRevision(sourceCanvasRevision)) {
    return null;
  }
  const meta: MemoryBranchMeta = {
    format: 2,
    ...version,
    scope,
    ...(summary !== undefined && { summary }),
    ...(sourceCanvasRevision !== undefined && { sourceCanvasRevision }),
  };
  if (scope !== "project") return meta;
  return isProject(project) ? { ...meta, project } : null;
};

const parseLegacyMemoryMeta = (value: unknown): LegacyMemoryMeta | null => {
  const version = readVersion(metaFields(value), 1);
  return version && version.key.length <= 200 ? version : null;
};

const metaFields = (value: unknown): PlainObject => plainObject(typeof value === "string" ? parseJson(value) : value);

const readVersion = ({ format, key, version, deleted }: PlainObject, expected: 1 | 2): LegacyMemoryMeta | null => {
  if (format !== expected || typeof key !== "string" || !key || typeof deleted !== "boolean") return null;
  return Number.isSafeInteger(version) && Number(version) >= 1 ? { key, version: Number(version), deleted } : null;
};

const isScope = (value: unknown): value is MemoryScope => value === "canvas" || value === "project" || value === "user";

const isSummary = (value: unknown, deleted: boolean): value is string | undefined =>
  value === undefined || (typeof value === "string" && value.length <= maxSummary && (deleted || value.trim() !== ""));

const isProject = (value: unknown): value is string =>
  typeof value === "string" && value.trim() !== "" && value.length <= maxProject;

const isRevision = (value: unknown): value is string | null | undefined =>
  value === undefined || value === null || (typeof value === "string" && /^[0-9a-f]{40}$/.test(value));

/** By version, then time, then id, so that all devices choose the same of two versions made at once. */
const isNewer = <Entry extends { readonly row: Memory; readonly meta: LegacyMemoryMeta }>(
  entry: Entry,
  current: Entry,
): boolean =>
  (entry.meta.version - current.meta.version ||
    entry.row.updatedAt - current.row.updatedAt ||
    compareCodeUnits(entry.row.id, current.row.id)) > 0;

const characterPairs = (run: string): readonly string[] => {
  const characters = Array.from(run);
  return characters.slice(1).map((character, index) => `${characters[index]}${character}`);
};
