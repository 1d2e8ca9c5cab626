import type { ProviderSecretMeta } from "../records/workspace-state.ts";

/** One stored version of a provider's API key. */
export interface ProviderKey {
  readonly apiKey: string;
  /** The endpoint that the key was saved for. */
  readonly scope: string;
  readonly ownerUserId: string | null;
  readonly updatedAt: number;
}

export interface KeyVersion {
  readonly providerId: string;
  readonly secretRef: string;
}

/**
 * The phone's safe place for API keys. A key is never overwritten: `create` writes a new version, and the old one is
 * deleted once the state names the new one.
 */
export interface KeyVault {
  /** Undefined for a version that does not exist; fails when the vault or the record cannot be read. */
  read(providerId: string, secretRef: string): Promise<ProviderKey | undefined>;
  /** Every version that is stored, those of other accounts too. */
  list(): Promise<readonly KeyVersion[]>;
  /** The key of the older, unversioned entry. */
  readLegacy(providerId: string): Promise<string | undefined>;
  /** Returns the new version's `secretRef`. */
  create(providerId: string, key: ProviderKey): Promise<string>;
  /** Does nothing for a null reference. */
  deleteVersion(providerId: string, secretRef: string | null): Promise<void>;
  deleteLegacy(providerId: string): Promise<void>;
  /** Removes the legacy entry and every version. */
  deleteAll(providerId: string): Promise<void>;
}

/** Whether the vault's record is the one that the metadata speaks of, and the given owner's. */
export const secretMatches = (key: ProviderKey, meta: ProviderSecretMeta, owner: string | null): boolean =>
  key.scope === meta.scope &&
  key.updatedAt === meta.updatedAt &&
  key.ownerUserId === owner &&
  meta.ownerUserId === owner;
