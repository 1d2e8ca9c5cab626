import type { WorkspaceState } from "../records/workspace-state.ts";
import { WorkspaceRepository } from "../repository/workspace-repository.ts";
import { MemoryStorage } from "./memory-storage.ts";
import { MemoryVault } from "./memory-vault.ts";

export interface TestWorkspace {
  readonly repository: WorkspaceRepository;
  readonly storage: MemoryStorage;
  readonly vault: MemoryVault;
  readonly state: () => Promise<WorkspaceState>;
  /** Opens what is stored anew, as the next start of the app does. */
  readonly restart: () => Promise<TestWorkspace>;
}

/** A repository over a storage and a vault in memory, on a workspace that is new or holds what is given. */
export const openRepository = async (
  stored?: Partial<WorkspaceState>,
  vault = new MemoryVault(),
  storage = new MemoryStorage(stored),
): Promise<TestWorkspace> => {
  const repository = await WorkspaceRepository.open({ storage }, vault);
  return {
    repository,
    storage,
    vault,
    state: () => repository.read((state) => state),
    restart: () => openRepository(undefined, vault, storage),
  };
};
