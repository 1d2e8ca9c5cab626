/*
 * Stores API keys as JSON records in a secure key-value store, one entry per version, and checks
 * each record again when it is read. Entry names are built from the provider id and a fresh
 * reference; `create` hands that reference back, and the caller must keep it to read or delete the
 * version later. Store calls go through `guarded`, which turns a rejection into an error naming
 * the operation. An older entry without a reference has its own methods and parser.
 * `normalizeProviderSecrets` cleans the metadata that a workspace keeps beside the vault, and does
 * not touch the store.
 */
import { providerFailures } from "#engine/language/failures/provider-failures.ts";
import type { SecureStore } from "#engine/platform/secure-store.ts";
import { SecureStorageError, type SecureStorageOperation } from "#engine/shared/errors.ts";
import { createError } from "#engine/shared/failures.ts";
import { newId } from "#engine/shared/identifiers.ts";
import { isPlainObject, plainObjectFrom } from "#engine/shared/plain-data.ts";
import type { KeyVault, KeyVersion, ProviderKey } from "./keys/key-vault.ts";
import type { ProviderSecretMeta } from "./records/workspace-state.ts";

/** Keeps the API keys of the user's own providers in the phone's secure storage, each version under a name of its own. */
export class ProviderKeyVault implements KeyVault {
  readonly #store: SecureStore;

  constructor(store: SecureStore) {
    this.#store = store;
  }

  async read(providerId: string, secretRef: string): Promise<ProviderKey | undefined> {
    const text = await guarded("read", this.#store.get(versionKey(providerId, secretRef)));
    // An absent or empty entry counts as no such version; a damaged one throws instead, so callers
    // can tell the two apart.
    return text ? parseProviderKeyRecord(text, providerId, secretRef) : undefined;
  }

  async list(): Promise<readonly KeyVersion[]> {
    const keys = await guarded("keys", this.#store.keys());
    return keys.flatMap((key) => {
      // The first group is greedy and the reference may hold no underscore, so the split falls at
      // the last `_api_key_`: `provider_a_api_key_b_api_key_r` gives `a_api_key_b` and `r`. An
      // unversioned name has nothing after `_api_key` and is left out.
      const [, providerId, secretRef] = /^provider_(.+)_api_key_([^_]+)$/.exec(key) ?? [];
      return providerId && secretRef ? [{ providerId, secretRef }] : [];
    });
  }

  async readLegacy(providerId: string): Promise<string | undefined> {
    return parseLegacySecret(await guarded("read", this.#store.get(legacyKey(providerId))));
  }

  async create(providerId: string, { apiKey, scope, ownerUserId, updatedAt }: ProviderKey): Promise<string> {
    // A new reference for each call gives each version its own entry, so the previous key stays
    // readable until it is deleted.
    const secretRef = newId();
    const record: ProviderKeyRecord = { version: 2, providerId, secretRef, apiKey, scope, ownerUserId, updatedAt };
    // The reference is returned after the write has succeeded, so a failed write leaves the caller
    // none to save.
    await guarded("write", this.#store.set(versionKey(providerId, secretRef), JSON.stringify(record)));
    return secretRef;
  }

  async deleteVersion(providerId: string, secretRef: string | null): Promise<void> {
    if (secretRef) await guarded("remove", this.#store.remove(versionKey(providerId, secretRef)));
  }

  deleteLegacy(providerId: string): Promise<void> {
    return guarded("remove", this.#store.remove(legacyKey(providerId)));
  }

  async deleteAll(providerId: string): Promise<void> {
    const legacy = legacyKey(providerId);
    const keys = await guarded("keys", this.#store.keys());
    // The underscore after the prefix matters: without it, `provider_p_api_keys` would be removed
    // along with provider "p".
    const own = keys.filter((key) => key === legacy || key.startsWith(`${legacy}_`));
    // The removals run side by side. If one fails, the call rejects although others may already be
    // done; calling again lists what is left.
    await Promise.all(own.map((key) => guarded("remove", this.#store.remove(key))));
  }
}

/** A version as it is stored. */
export interface ProviderKeyRecord extends ProviderKey {
  readonly version: 2;
  readonly providerId: string;
  readonly secretRef: string;
}

/** Fails unless the text is the record of just that version. The failure says nothing of its content. */
const parseProviderKeyRecord = (text: string, providerId: string, secretRef: string): ProviderKey => {
  // Provider and reference are stored inside the record as well as in its name, so a record found
  // under another entry's name is refused.
  const record = plainObjectFrom(text);
  const { apiKey, scope, ownerUserId, updatedAt } = record ?? {};
  if (
    record?.version !== 2 ||
    record.providerId !== providerId ||
    record.secretRef !== secretRef ||
    typeof apiKey !== "string" ||
    !apiKey ||
    typeof scope !== "string" ||
    !(ownerUserId === null || typeof ownerUserId === "string") ||
    !isTime(updatedAt)
  ) {
    throw createError(providerFailures.keyRecordInvalid);
  }
  return { apiKey, scope, ownerUserId, updatedAt };
};

/** Before there were versions, a key stood there bare or in a small record. */
export const parseLegacySecret = (text: string | null): string | undefined => {
  // Null and empty text both mean that no key is stored.
  if (!text) return undefined;
  const { version, apiKey } = plainObjectFrom(text) ?? {};
  // Anything but a version 1 wrapper with a non-empty key is returned whole, as a bare key.
  // `{"version":1,"apiKey":"sk-wrapped"}` gives `sk-wrapped`, while plain `sk-bare` gives itself.
  return version === 1 && typeof apiKey === "string" && apiKey ? apiKey : text;
};

/** The usable entries of what a workspace stored about its keys. */
export const normalizeProviderSecrets = (value: unknown): readonly ProviderSecretMeta[] =>
  (Array.isArray(value) ? value : []).flatMap((entry: unknown) => {
    if (!isPlainObject(entry)) return [];
    const { providerId, scope, hasKey, secretRef, updatedAt, seedOnly, ownerUserId } = entry;
    // Without a provider, a scope and a valid time an entry cannot be matched to a vault record,
    // so it is dropped. The remaining fields fall back to false or null instead: a `hasKey` of
    // "true" becomes false. Entries that repeat a provider are kept.
    if (typeof providerId !== "string" || !providerId || typeof scope !== "string" || !isTime(updatedAt)) return [];
    return [
      {
        providerId,
        scope,
        hasKey: hasKey === true,
        secretRef: typeof secretRef === "string" && secretRef ? secretRef : null,
        updatedAt,
        seedOnly: seedOnly === true,
        ownerUserId: typeof ownerUserId === "string" ? ownerUserId : null,
      },
    ];
  });

/**
 * This name is also the beginning of each version's name, which `deleteAll` relies on. Changing it
 * would put the entries already stored out of reach.
 */
const legacyKey = (providerId: string): string => `provider_${providerId}_api_key`;

const versionKey = (providerId: string, secretRef: string): string => `${legacyKey(providerId)}_${secretRef}`;

/**
 * Zero passes; 1.5, -1 and "5" do not. `Number(value)` is there for the type checker, since
 * `isSafeInteger` does not narrow the type.
 */
const isTime = (value: unknown): value is number => Number.isSafeInteger(value) && Number(value) >= 0;

/**
 * Receives a call that is already running and passes its result on unchanged; its work is to
 * translate a rejection.
 */
const guarded = async <Result>(operation: SecureStorageOperation, call: Promise<Result>): Promise<Result> => {
  try {
    return await call;
  } catch (error) {
    throw new SecureStorageError(operation, error);
  }
};
