import { accountFailures } from "#engine/language/failures/account-failures.ts";
import type { SessionStore } from "#engine/platform/secure-store.ts";
import { directBackendUrl } from "#engine/shared/build-settings.ts";
import { createError } from "#engine/shared/failures.ts";
import {
  isCurrentSessionRecord,
  parseStoredSession,
  type SessionRecord,
  sameSession,
  serializeSession,
} from "./session-record.ts";

export const activeSessionKey = "auth_oauth_session_v1";
/** Every account signed in on this device, the active one included. */
export const accountsKey = `${activeSessionKey}:accounts-v1`;

const projectReference = directBackendUrl.replace(/^https?:\/\//, "").split(".")[0];
/** Where earlier versions of the app kept their one session. */
export const legacySessionKeys = [`sb-${projectReference}-auth-token`, "sb-mossferry-auth-auth-token"] as const;

/** By user id, in the order in which they first signed in. */
export type Accounts = Map<string, SessionRecord>;

/**
 * The sessions in the phone's secure storage. A phone may confirm a write and forget it, so everything written or removed
 * is read again before it counts. What is stored never appears in an error.
 */
export class StoredSessions {
  readonly #store: SessionStore;
  /** As the list was last seen in the storage. */
  #accountsText: string | null = null;

  constructor(store: SessionStore) {
    this.#store = store;
  }

  /** The active session, from wherever this or an earlier version of the app has left it. */
  async findActive(): Promise<{ readonly session: SessionRecord; readonly isInPlace: boolean } | null> {
    for (const key of [activeSessionKey, ...legacySessionKeys]) {
      const text = await this.#store.getItem(key);
      const stored = parseStoredSession(text);
      if (!stored) continue;
      // The list is always written first. An app that was closed in between left the newer session there alone.
      const session = (await this.readAccounts()).get(stored.userId) ?? stored;
      const isInPlace = key === activeSessionKey && isCurrentSessionRecord(text) && sameSession(session, stored);
      return { session, isInPlace };
    }
    return null;
  }

  async readAccounts(): Promise<Accounts> {
    // The list is never removed, but a locked phone answers as if it were.
    this.#accountsText = (await this.#store.getItem(accountsKey)) ?? this.#accountsText;
    return parseAccounts(this.#accountsText);
  }

  async writeAccounts(accounts: Accounts): Promise<void> {
    const text = JSON.stringify([...accounts.values()].map(serializeSession));
    await this.#store.setItem(accountsKey, text);
    if ((await this.#store.getItem(accountsKey)) !== text) throw createError(accountFailures.accountsNotSaved);
    this.#accountsText = text;
  }

  async writeActive(session: SessionRecord): Promise<void> {
    const text = serializeSession(session);
    await this.#store.setItem(activeSessionKey, text);
    if ((await this.#store.getItem(activeSessionKey)) !== text) {
      throw createError(accountFailures.sessionNotKept);
    }
  }

  /** Removes what the phone can no longer decrypt. It could not be written either. */
  async removeUnreadable(): Promise<void> {
    for (const key of [accountsKey, activeSessionKey]) {
      await this.#store.getItem(key).catch(() => this.#store.removeItem(key));
    }
  }

  /** Removes the active session and whatever could take its place at the next start. */
  async removeActive(): Promise<void> {
    await inspectAll([activeSessionKey, ...legacySessionKeys], (key) => this.#remove(key));
  }

  /** Removes what earlier versions left of a session that has found its new place. */
  async removeLegacyCopies(session: SessionRecord): Promise<void> {
    await inspectAll(legacySessionKeys, async (key) => {
      if (sameSession(parseStoredSession(await this.#store.getItem(key)), session)) await this.#remove(key);
    });
  }

  async #remove(key: string): Promise<void> {
    await this.#store.removeItem(key);
    if ((await this.#store.getItem(key)) !== null) throw new Error(`OAuth session storage did not remove ${key}`);
  }
}

/** What is damaged is left out, so that signing in, out and over works on. What it holds may be a token: it is not logged. */
const parseAccounts = (text: string | null): Accounts => {
  const accounts: Accounts = new Map();
  for (const entry of text ? parseList(text) : []) {
    const session = typeof entry === "string" ? parseStoredSession(entry) : null;
    if (session) accounts.set(session.userId, session);
    else console.warn("已保存的账号中有一个无法读取，已跳过");
  }
  return accounts;
};

const parseList = (text: string): readonly unknown[] => {
  try {
    const entries: unknown = JSON.parse(text);
    if (Array.isArray(entries)) return entries;
  } catch {
    // The parser's own error quotes the text.
  }
  console.warn("已保存的账号列表无法读取");
  return [];
};

/** Goes through all keys, whatever becomes of one, and fails with the first failure. */
const inspectAll = async (keys: readonly string[], inspect: (key: string) => Promise<void>): Promise<void> => {
  for (const outcome of await Promise.allSettled(keys.map(inspect))) {
    if (outcome.status === "rejected") throw outcome.reason;
  }
};
