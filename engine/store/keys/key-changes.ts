import type { KeyVault, ProviderKey } from "./key-vault.ts";

/** How a change of the workspace reaches the API keys beside it. */
export interface KeyChanges extends Pick<KeyVault, "read" | "readLegacy"> {
  /** Writes a new version of a key at once and returns its reference. */
  create(providerId: string, key: ProviderKey): Promise<string>;
  /** Marks a version that the changed workspace will no longer name. */
  supersede(providerId: string, secretRef: string | null): void;
  /** Marks an unversioned key that is no longer needed. */
  supersedeLegacy(providerId: string): void;
  /** Marks all that the vault holds for a provider. */
  supersedeAll(providerId: string): void;
}

/**
 * Runs a change of the workspace, its saving included, that touches API keys too. The vault and the workspace cannot be
 * saved as one, so versions that the change replaced are deleted only after it, and when it fails, those it made are. At
 * every moment the stored workspace names keys that exist.
 */
export const withKeyChanges = async <Result>(
  vault: KeyVault,
  change: (keys: KeyChanges) => Promise<Result>,
): Promise<Result> => {
  const created: Deletion[] = [];
  const superseded: Deletion[] = [];
  const runAll = (deletions: readonly Deletion[]) => Promise.allSettled(deletions.map(async (run) => run()));
  const keys: KeyChanges = {
    read: (providerId, secretRef) => vault.read(providerId, secretRef),
    readLegacy: (providerId) => vault.readLegacy(providerId),
    create: async (providerId, key) => {
      const secretRef = await vault.create(providerId, key);
      created.push(() => vault.deleteVersion(providerId, secretRef));
      return secretRef;
    },
    supersede: (providerId, secretRef) => {
      if (secretRef) superseded.push(() => vault.deleteVersion(providerId, secretRef));
    },
    supersedeLegacy: (providerId) => {
      superseded.push(() => vault.deleteLegacy(providerId));
    },
    supersedeAll: (providerId) => {
      superseded.push(() => vault.deleteAll(providerId));
    },
  };
  try {
    const result = await change(keys);
    await runAll(superseded);
    return result;
  } catch (error) {
    await runAll(created);
    throw error;
  }
};

type Deletion = () => Promise<void>;
