import type { Platform } from "#engine/platform/platform.ts";
import { ProviderKeyVault } from "#engine/store/provider-key-vault.ts";
import { WorkspaceRepository } from "#engine/store/repository/workspace-repository.ts";
import { openAccountStorage } from "#engine/store/storage/account-storage.ts";

export interface AccountRecords {
  readonly repo: WorkspaceRepository;
  /** Whose they are; null while they are nobody's. */
  owner(): Promise<string | null>;
}

/** Opens the records of an account, or without one, those that were on screen last. */
export const openAccountRecords = async (
  platform: Pick<Platform, "openSqlite" | "secureStore">,
  userId: string | null,
): Promise<AccountRecords> => {
  const { storage, accountId } = await openAccountStorage(platform, userId, false);
  const repo = await WorkspaceRepository.open({ storage }, new ProviderKeyVault(platform.secureStore));
  // Records keep their owner, so who asks for it need not wait for a save.
  let owner: string | null = null;
  return { repo, owner: async () => (owner ??= (await repo.boundAccountId()) ?? accountId) };
};
