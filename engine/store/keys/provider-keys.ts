import { providerFailures } from "#engine/language/failures/provider-failures.ts";
import { warnActionFailed } from "#engine/shared/attempt-action.ts";
import { createError } from "#engine/shared/failures.ts";
import { providerKeyScope } from "../records/provider-scope.ts";
import type { Provider, ProviderSecretMeta, WorkspaceState } from "../records/workspace-state.ts";
import type { KeyChanges } from "./key-changes.ts";
import { type KeyVault, type ProviderKey, secretMatches } from "./key-vault.ts";

export type KeyReader = Pick<KeyVault, "read">;

/** The provider's key if it has one for its present endpoint and the bound account; also undefined while it cannot be read. */
export const readProviderSecret = (
  state: WorkspaceState,
  vault: KeyReader,
  provider: Provider,
): Promise<ProviderKey | undefined> =>
  readProviderSecretStrictly(state, vault, provider).catch((error) => {
    warnActionFailed("读取 API Key", error);
    return undefined;
  });

/** As `readProviderSecret`, but fails when there is a key that cannot be had now. */
export const readProviderSecretStrictly = async (
  state: WorkspaceState,
  vault: KeyReader,
  provider: Provider,
): Promise<ProviderKey | undefined> => {
  const meta = state.providerSecrets.find(({ providerId }) => providerId === provider.id);
  if (!meta?.hasKey || meta.scope !== providerKeyScope(provider)) return undefined;
  if (meta.ownerUserId !== state.boundUserId) throw createError(providerFailures.keysOwnerDiffers);
  // The vault's own failure may tell of its content: it goes no further.
  const key = meta.secretRef ? await vault.read(provider.id, meta.secretRef).catch(() => undefined) : undefined;
  if (!key || !secretMatches(key, meta, state.boundUserId)) throw createError(providerFailures.keyNotReady);
  return key;
};

/** Puts a provider's new key, or none, in place of the one that `previous` speaks of. Returns what the workspace keeps of it. */
export const replaceProviderKey = async (
  keys: KeyChanges,
  provider: Provider,
  apiKey: string | null,
  owned: Pick<ProviderKey, "ownerUserId" | "updatedAt">,
  previous: ProviderSecretMeta | undefined,
): Promise<ProviderSecretMeta> => {
  const scope = providerKeyScope(provider);
  const secretRef = apiKey ? await keys.create(provider.id, { apiKey, scope, ...owned }) : null;
  keys.supersede(provider.id, previous?.secretRef ?? null);
  return { providerId: provider.id, scope, hasKey: apiKey !== null, secretRef, seedOnly: false, ...owned };
};
