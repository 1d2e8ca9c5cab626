import { pageStorage } from "#engine/shared/page-storage.ts";
import { plainObjectFrom } from "#engine/shared/plain-data.ts";
import type { StoredAttachment } from "#engine/store/records/attachment-record.ts";
import { stepError, stepFailure } from "../backend-results.ts";
import type { SyncSession } from "../sync-session.ts";

const listingHoldsMs = 3_600_000;

interface Listing {
  readonly owner: string;
  readonly at: number;
  /** By file name. */
  readonly versions: ReadonlyMap<string, string>;
}

/**
 * Knows which versions of an account's files were read back from the cloud and found sound, also after the app was closed: to
 * read all of them at each start would take hundreds of megabytes. A list of the files tells which have changed since.
 */
export class CloudCopies {
  readonly #now: () => number;
  #listing: Listing | null = null;
  #sound: { readonly owner: string; readonly versions: Map<string, unknown> } | null = null;

  constructor(now: () => number) {
    this.#now = now;
  }

  /** The version of the cloud's copy, as it was within the last hour; null for none. */
  async listedVersion(session: SyncSession, { file }: StoredAttachment): Promise<string | null> {
    const { userId } = session;
    let listing = this.#listing;
    if (listing?.owner !== userId || Math.abs(this.#now() - listing.at) >= listingHoldsMs) {
      listing = { owner: userId, at: this.#now(), versions: await listVersions(session) };
      this.#listing = listing;
    }
    return listing.versions.get(file) ?? null;
  }

  isSound(owner: string, attachment: StoredAttachment, version: string | null): boolean {
    return version !== null && this.#soundOf(owner).get(soundKey(attachment)) === version;
  }

  /** The copy was just read and is sound. The version is that from before, or null when nobody asked for it. */
  setSound(owner: string, attachment: StoredAttachment, version: string | null): void {
    if (version === null) return;
    this.#soundOf(owner).set(soundKey(attachment), version);
    this.#save(owner);
  }

  /** Forgets all other files. */
  keepOnly(owner: string, attachments: readonly StoredAttachment[]): void {
    const kept = new Set(attachments.map(soundKey));
    const sound = this.#soundOf(owner);
    const gone = [...sound.keys()].filter((key) => !kept.has(key));
    for (const key of gone) sound.delete(key);
    if (gone.length > 0) this.#save(owner);
  }

  clear(): void {
    this.#listing = null;
  }

  #soundOf(owner: string): Map<string, unknown> {
    if (this.#sound?.owner !== owner) {
      const stored = plainObjectFrom(pageStorage.getItem(storageKey(owner))) ?? {};
      this.#sound = { owner, versions: new Map(Object.entries(stored)) };
    }
    return this.#sound.versions;
  }

  #save(owner: string): void {
    pageStorage.setItem(storageKey(owner), JSON.stringify(Object.fromEntries(this.#soundOf(owner))));
  }
}

const storageKey = (owner: string): string => `sound-cloud-files:${owner}`;

const soundKey = ({ file, size, mediaType }: StoredAttachment): string => `${file}/${size}/${mediaType}`;

const mostListed = 1_000;
/** A storage may give fewer than it was asked for, but no fewer than by its default. */
const fullPage = 100;

const listVersions = async (session: SyncSession): Promise<ReadonlyMap<string, string>> => {
  const versions = new Map<string, string>();
  for (let offset = 0; ; ) {
    const page = await list(session, { limit: mostListed, offset });
    for (const { name, updated_at } of page) versions.set(name, String(updated_at));
    if (page.length < fullPage) return versions;
    offset += page.length;
  }
};

/** The version of the cloud's copy as it is now: when it was written. Null when there is none. */
export const findCloudVersion = async (
  session: SyncSession,
  { file, name }: StoredAttachment,
): Promise<string | null> => {
  const object = (await list(session, { limit: 10, search: file }, name)).find((entry) => entry.name === file);
  return object ? String(object.updated_at) : null;
};

type ListOptions = Parameters<SyncSession["client"]["attachments"]["list"]>[1];

/** The name is for the failure. */
const list = async ({ client, userId }: SyncSession, options: ListOptions, name?: string) => {
  const { data, error } = await client.attachments.list(userId, options);
  if (error) throw stepError(stepFailure("检查", "云端附件", name)(error.message), error);
  return Array.isArray(data) ? data : [];
};
