import { accountFailures } from "#engine/language/failures/account-failures.ts";
import type { Platform } from "#engine/platform/platform.ts";
import { createError } from "#engine/shared/failures.ts";
import { pageStorage } from "#engine/shared/page-storage.ts";
import type { StateStorage } from "../repository/state-storage.ts";
import { IndexedDbStateStorage } from "./indexeddb-state-storage.ts";
import { SqliteStateStorage } from "./sqlite-state-storage.ts";

export interface AccountStorage {
  readonly storage: StateStorage;
  readonly kind: "sqlite" | "indexeddb";
  /** Whose workspace it holds; null before anyone signed in. */
  readonly accountId: string | null;
}

/** The account that the next start opens. */
export const lastAccountKey = "mossferry-last-account-profile";

/**
 * Opens the storage of an account, or without one, of the account used last. Each account has a database of its own, but
 * for the first that ever signed in: it keeps the default one, with all that was made before.
 */
export const openAccountStorage = async (
  platform: Pick<Platform, "openSqlite">,
  accountId: string | null = null,
  remember = true,
): Promise<AccountStorage> => {
  const { kind, open } = storageKind(platform);
  const first = await open(null);
  const firstOwner = await first.readOwner();
  const profile = selectAccountProfile(accountId, pageStorage.getItem(lastAccountKey), firstOwner);
  const storage = profile === null ? first : await open(profile);
  const owner = profile === null ? firstOwner : await storage.readOwner();
  if (accountId && owner && owner !== accountId) throw createError(accountFailures.profileOfOtherAccount);
  if (accountId && remember) pageStorage.setItem(lastAccountKey, accountId);
  return { storage, kind, accountId: profile ?? firstOwner };
};

/** The account whose own database to open; null for the default one. */
export const selectAccountProfile = (
  accountId: string | null,
  lastProfile: string | null,
  defaultOwner: string | null,
): string | null => {
  const candidate = accountId || lastProfile;
  if (!candidate || !defaultOwner || candidate === defaultOwner) return null;
  if (!/^[0-9a-f]{8}(?:-[0-9a-f]{4}){3}-[0-9a-f]{12}$/i.test(candidate))
    throw createError(accountFailures.profileInvalid);
  return candidate;
};

interface OwnedStorage extends StateStorage {
  readOwner(): Promise<string | null>;
}

const storageKind = ({
  openSqlite,
}: Pick<Platform, "openSqlite">): {
  readonly kind: AccountStorage["kind"];
  readonly open: (profile: string | null) => Promise<OwnedStorage>;
} =>
  openSqlite
    ? {
        kind: "sqlite",
        open: async (profile) => {
          const name = profile === null ? "mossferry" : `mossferry_account_${profile.replaceAll("-", "")}`;
          return SqliteStateStorage.open(await openSqlite(name));
        },
      }
    : {
        kind: "indexeddb",
        open: (profile) =>
          IndexedDbStateStorage.open(profile === null ? "mossferry-mobile" : `mossferry-mobile-account-${profile}`),
      };
