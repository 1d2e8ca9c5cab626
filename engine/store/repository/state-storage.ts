import type { WorkspaceState } from "../records/workspace-state.ts";

/** Where one account's workspace is kept between runs. The repository never calls it twice at the same time. */
export interface StateStorage {
  /** The stored state, complete and readable: what is missing or damaged is filled in or left out. */
  load(): Promise<WorkspaceState>;
  /**
   * Makes `next` the stored state, wholly or not at all. `previous` is what the store holds now: the state that `load`
   * gave or the last successful save. Lists and records that both share by identity are unchanged, so the cost follows
   * the change and not the size of the workspace.
   */
  save(previous: WorkspaceState, next: WorkspaceState): Promise<void>;
}
