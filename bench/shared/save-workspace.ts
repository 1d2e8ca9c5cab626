import type { WorkspaceState } from "#engine/store/records/workspace-state.ts";
import type { StateStorage } from "#engine/store/repository/state-storage.ts";

const cardsAtOnce = 500;

/** Fills an empty storage with a workspace of any size, bit by bit as syncs do: a phone cannot take it in one piece. */
export const saveWorkspace = async (storage: StateStorage, workspace: WorkspaceState): Promise<void> => {
  let saved = await storage.load();
  for (let count = cardsAtOnce; saved !== workspace; count += cardsAtOnce) {
    const next = count < workspace.nodes.length ? { ...workspace, nodes: workspace.nodes.slice(0, count) } : workspace;
    await storage.save(saved, next);
    saved = next;
  }
};
