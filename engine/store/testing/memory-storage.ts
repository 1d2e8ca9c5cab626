import { emptyWorkspaceState, type WorkspaceState } from "../records/workspace-state.ts";
import type { StateStorage } from "../repository/state-storage.ts";

type Rows = Map<string, string>;
const tables = ["canvases", "nodes", "providers", "memories"] as const;

/**
 * Keeps a workspace as texts, record by record, and writes only what is another object than before, as the real storages
 * do. So a record that is changed in place is never saved, and a test over a restart finds out. It also freezes all that
 * it is given.
 */
export class MemoryStorage implements StateStorage {
  readonly #tables = new Map<string, Rows>(tables.map((name) => [name, new Map()]));
  #rest: string | null = null;
  #held: WorkspaceState | null = null;
  saves = 0;
  /** Makes the next save fail. */
  failure: Error | null = null;

  constructor(stored?: Partial<WorkspaceState>) {
    if (!stored) return;
    const state = { ...emptyWorkspaceState(), ...stored };
    this.#write(null, state);
  }

  /** All that is stored, to look for what must not be. */
  text(): string {
    return [this.#rest, ...Array.from(this.#tables.values(), (rows) => [...rows.values()])].join("\n");
  }

  async load(): Promise<WorkspaceState> {
    const lists = Object.fromEntries(
      Array.from(this.#tables, ([name, rows]) => [name, Array.from(rows.values(), (text) => JSON.parse(text))]),
    );
    const state = freeze({ ...emptyWorkspaceState(), ...JSON.parse(this.#rest ?? "{}"), ...lists }) as WorkspaceState;
    this.#held = state;
    return state;
  }

  async save(previous: WorkspaceState, next: WorkspaceState): Promise<void> {
    if (previous !== this.#held) throw new Error("The storage holds another state than the one it is told");
    const failure = this.failure;
    this.failure = null;
    if (failure) throw failure;
    this.#write(previous, freeze(next));
    this.saves += 1;
  }

  #write(previous: WorkspaceState | null, next: WorkspaceState): void {
    for (const name of tables) {
      const rows = this.#tables.get(name) ?? new Map();
      const held = new Set<object>(previous?.[name]);
      const kept = new Set(next[name].map(({ id }) => id));
      for (const id of rows.keys()) if (!kept.has(id)) rows.delete(id);
      for (const record of next[name]) if (!held.has(record)) rows.set(record.id, JSON.stringify(record));
    }
    const { canvases: _, nodes: __, providers: ___, memories: ____, ...rest } = next;
    this.#rest = JSON.stringify(rest);
    this.#held = next;
  }
}

const frozen = new WeakSet<object>();

/** Freezes plain data all the way down. What was frozen before is not walked again. */
const freeze = <Value>(value: Value): Value => {
  if (typeof value !== "object" || value === null || frozen.has(value)) return value;
  frozen.add(value);
  for (const field of Object.values(value)) freeze(field);
  return Object.freeze(value);
};
