import { syncFailures } from "#engine/language/failures/sync-failures.ts";
import { isBuiltInProviderId } from "#engine/models/built-in/provider-table.ts";
import { createError } from "#engine/shared/failures.ts";
import { secretMatches } from "../keys/key-vault.ts";
import { replaceProviderKey } from "../keys/provider-keys.ts";
import { nonNegativeSafeInteger } from "../records/node-usage.ts";
import { providerKeyScope } from "../records/provider-scope.ts";
import type { Provider, ProviderSecretMeta } from "../records/workspace-state.ts";
import type { CloudMerge } from "./merge-state.ts";
import { type PulledRow, textOf, timeOf } from "./pulled-rows.ts";

/** Takes pulled API keys into the vault. One bad row fails the merge: half of the keys would be worse than the old ones. */
export const mergeKeyRows = async (merge: CloudMerge, rows: readonly PulledRow[]): Promise<void> => {
  for (const row of rows) {
    const providerId = textOf(row.provider_id);
    if (isBuiltInProviderId(providerId)) continue;
    const updatedAt = timeOf(row.updated_at);
    if (!providerId || nonNegativeSafeInteger(Number(row.updated_at)) === undefined) {
      throw createError(syncFailures.keyRowInvalid);
    }
    const provider = merge.draft.providers.get(providerId);
    if (!provider) continue;
    if (row.scope !== providerKeyScope(provider)) {
      await offerOwnKey(merge, provider, updatedAt);
      continue;
    }
    if (row.api_key !== null && typeof row.api_key !== "string") throw createError(syncFailures.keyFormatInvalid);
    await mergeKey(merge, provider, row.api_key || null, updatedAt);
  }
};

const mergeKey = async (
  merge: CloudMerge,
  provider: Provider,
  apiKey: string | null,
  updatedAt: number,
): Promise<void> => {
  const { draft } = merge;
  const meta = ownMeta(merge, provider);
  if (meta && !meta.seedOnly && meta.updatedAt > updatedAt) {
    draft.enqueueOutbox("provider_secrets", provider.id, meta.updatedAt);
    return;
  }
  draft.raiseClock(updatedAt);
  draft.dropOutboxEntry("provider_secrets", provider.id);
  if (meta?.updatedAt === updatedAt && (await knownKey(merge, meta)) === apiKey) {
    draft.providerSecrets.set({ ...meta, seedOnly: false });
    draft.providers.set({ ...provider, hasKey: meta.hasKey });
    return;
  }
  await storeKey(merge, provider, apiKey, updatedAt);
};

/**
 * The cloud holds the key of an endpoint that the provider no longer has: two devices changed it at once, and the other
 * lost. Where the key for the present endpoint is, it is offered again, as the later one.
 */
const offerOwnKey = async (merge: CloudMerge, provider: Provider, rowTime: number): Promise<void> => {
  const { draft } = merge;
  const meta = ownMeta(merge, provider);
  if (!meta || meta.updatedAt > rowTime) return;
  const apiKey = await knownKey(merge, meta);
  // That there is no key needs no saying: the row is of no use to anybody.
  if (apiKey === null) draft.dropOutboxEntry("provider_secrets", provider.id);
  if (!apiKey) return;
  const updatedAt = rowTime + 1;
  await storeKey(merge, provider, apiKey, updatedAt);
  draft.raiseClock(updatedAt);
  draft.enqueueOutbox("provider_secrets", provider.id, updatedAt);
};

const storeKey = async (
  { draft, keys, userId }: CloudMerge,
  provider: Provider,
  apiKey: string | null,
  updatedAt: number,
): Promise<void> => {
  const previous = draft.providerSecrets.get(provider.id);
  draft.providerSecrets.set(
    await replaceProviderKey(keys, provider, apiKey, { ownerUserId: userId, updatedAt }, previous),
  );
  draft.providers.set({ ...provider, hasKey: apiKey !== null });
};

/** What is known here of the user's key for the provider's present endpoint. */
const ownMeta = ({ draft, userId }: CloudMerge, provider: Provider): ProviderSecretMeta | undefined => {
  const meta = draft.providerSecrets.get(provider.id);
  return meta?.ownerUserId === userId && meta.scope === providerKeyScope(provider) ? meta : undefined;
};

/** The key that the metadata speaks of, null when there is none; undefined while it cannot be read. */
const knownKey = async ({ keys, userId }: CloudMerge, meta: ProviderSecretMeta): Promise<string | null | undefined> => {
  if (!meta.hasKey) return null;
  const key = meta.secretRef ? await keys.read(meta.providerId, meta.secretRef).catch(() => undefined) : undefined;
  return key && secretMatches(key, meta, userId) ? key.apiKey : undefined;
};
