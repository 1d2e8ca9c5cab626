import { openverseApiHost } from "#engine/shared/build-settings.ts";
import { isPlainObject, type PlainObject, plainObject } from "#engine/shared/plain-data.ts";
import type { Budget } from "../budget.ts";
import type { MediaSubject } from "../media-plan.ts";
import { isSameTerm, sanitizeSearchQuery } from "../text/media-text.ts";
import { readBoundedJson } from "./bounded-json.ts";

/** One question to the catalogue. */
export interface SearchIntent {
  readonly kind: "image" | "gif";
  readonly query: string;
  readonly category?: MediaSubject["depiction"];
}

/** What one run of searches may cost, and what it has found so far. */
export interface SearchRun {
  readonly signal: AbortSignal;
  /** By search key, also where nothing was found. */
  readonly found: Map<string, readonly PlainObject[]>;
}

export class OpenverseRateLimitError extends Error {
  override readonly name = "OpenverseRateLimitError";
}

const maxIntents = 4;
const resultsPerSearch = 20;
const maxCached = 128;
const cacheMs = 900_000;

/** The questions that may find a subject, the most exact first. */
export const buildSearchIntents = (
  { entity, aliases, depiction }: MediaSubject,
  kind: SearchIntent["kind"],
): readonly SearchIntent[] => {
  const isGif = kind === "gif";
  const intents: readonly SearchIntent[] = [
    ...(depiction === "any" ? [] : [{ kind, query: entity, category: depiction }]),
    { kind, query: entity },
    ...aliases.slice(0, isGif && depiction !== "any" ? 1 : aliases.length).map((query) => ({ kind, query })),
    // Where nothing fitting moves, a still picture is better than none.
    ...(isGif ? [{ kind: "image", query: entity } as const] : []),
  ];
  const isFirst = (intent: SearchIntent, index: number): boolean =>
    intents.findIndex((other) => isSameIntent(intent, other)) === index;
  return intents.filter(isFirst).slice(0, maxIntents);
};

const isSameIntent = (one: SearchIntent, other: SearchIntent): boolean =>
  one.kind === other.kind && one.category === other.category && isSameTerm(one.query, other.query);

/**
 * The catalogue of free pictures, asked for those of one collection. It serves strangers sparingly, so all that ask on
 * this page share what was found, and rest together when it has had enough.
 */
export class Openverse {
  readonly #cache = new Map<string, { readonly expiresAt: number; readonly results: readonly PlainObject[] }>();
  #restsUntil = 0;

  /** The raw results. What is known already costs nothing; without a search left there are none. */
  async search(intent: SearchIntent, budget: Budget, { signal, found }: SearchRun): Promise<readonly PlainObject[]> {
    signal.throwIfAborted();
    // Here the text leaves the phone, whoever wrote it.
    const query = sanitizeSearchQuery(intent.query);
    if (query === null) return [];
    const key = [intent.kind, query.toLowerCase(), intent.category].join("|");
    const known = found.get(key) ?? this.#cached(key);
    const results = known ?? (await this.#ask({ ...intent, query }, budget, signal));
    if (!results) return [];
    found.set(key, results);
    if (!known && results.length > 0) this.#keep(key, results);
    return results;
  }

  async #ask(intent: SearchIntent, budget: Budget, signal: AbortSignal): Promise<readonly PlainObject[] | null> {
    if (Date.now() < this.#restsUntil) throw new OpenverseRateLimitError("Openverse rate limit cooldown");
    if (!budget.take()) return null;
    const response = await fetch(searchAddress(intent), { headers: { Accept: "application/json" }, signal });
    signal.throwIfAborted();
    if (response.status === 429) {
      this.#restsUntil = Date.now() + restAfter(response.headers.get("retry-after"));
      throw new OpenverseRateLimitError("Openverse rate limit reached");
    }
    if (!response.ok) throw new Error(`Openverse request failed (${response.status})`);
    const { results } = plainObject(await readBoundedJson(response));
    signal.throwIfAborted();
    return Array.isArray(results) ? results.slice(0, resultsPerSearch).filter(isPlainObject) : [];
  }

  #cached(key: string): readonly PlainObject[] | undefined {
    const entry = this.#cache.get(key);
    if (entry && entry.expiresAt > Date.now()) return entry.results;
    this.#cache.delete(key);
    return undefined;
  }

  #keep(key: string, results: readonly PlainObject[]): void {
    const [oldest] = this.#cache.keys();
    if (this.#cache.size >= maxCached && oldest !== undefined) this.#cache.delete(oldest);
    this.#cache.set(key, { expiresAt: Date.now() + cacheMs, results });
  }
}

/**
 * There is no parameter that leaves out what is for adults: that is the rule unless one asks for it, and the service takes
 * any text for asking, also "false".
 */
const searchAddress = ({ kind, query, category }: SearchIntent): string => {
  const parameters = new URLSearchParams({
    q: query,
    page_size: String(resultsPerSearch),
    source: "wikimedia",
    extension: kind === "gif" ? "gif" : "jpg,jpeg,png,svg",
    ...(category && { category }),
  });
  return `https://${openverseApiHost}/v1/images/?${parameters}`;
};

/** The header may be missing, unreadable for a web page, or a date. */
const restAfter = (retryAfter: string | null): number => {
  const milliseconds = Number(retryAfter) * 1_000;
  return milliseconds > 0 ? Math.min(Math.max(milliseconds, 1_000), 300_000) : 60_000;
};
