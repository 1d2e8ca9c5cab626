/*
 * Stores accounts, sessions and refresh tokens as a chain of rows: a token's digest points to a
 * session, the session to an account. Opening a session starts the chain with a first refresh
 * token. Renewing follows it back through a join, marks the presented token used and adds a
 * successor to the same session. Each method does its work inside one asService callback.
 */
import { createHash, randomBytes, randomUUID } from "node:crypto";
import type { Database, Sql } from "../backend-types.ts";
import { newSamplePerson, type Person } from "./sample-people.ts";

export interface Account extends Person {
  readonly id: string;
}

/** One sign-in on one device. A client id tells that it came through the browser. */
export interface Session {
  readonly id: string;
  readonly account: Account;
  readonly clientId: string | null;
}

/** The accounts of this backend and their sessions. Of refresh tokens only the digests are kept. */
export interface AccountStore {
  /** The latest signed in first. */
  list(): Promise<readonly Account[]>;
  /** Of the person given, or of one made up. */
  create(person?: Person): Promise<Account>;
  openSession(account: Account, clientId: string | null): Promise<{ session: Session; refreshToken: string }>;
  /** Trades a refresh token for the next one, once. */
  renew(refreshToken: string, clientId: string | null): Promise<{ session: Session; refreshToken: string } | Refusal>;
  endSessions(accountId: string): Promise<void>;
}

/**
 * A token presented under another client id also counts as "unknown"; "used" is told only when the
 * client matches.
 */
export type Refusal = "unknown" | "used";

export const createAccountStore = (database: Database): AccountStore => ({
  list: () =>
    database.asService(async (sql) => {
      const { rows } = await sql.query<Account>(
        `select id, email, name from auth.users order by last_sign_in_at desc nulls last, created_at desc`,
      );
      return rows;
    }),

  create: (person) =>
    database.asService(async (sql) => {
      // These addresses matter only for a made-up person; a given one is inserted as it is.
      const taken = await sql.query<{ email: string }>(`select email from auth.users`);
      const { name, email } = person ?? newSamplePerson(new Set(taken.rows.map((row) => row.email)));
      const account = { id: randomUUID(), name, email };
      await sql.query(`insert into auth.users (id, email, name) values ($1, $2, $3)`, [
        account.id,
        account.email,
        account.name,
      ]);
      return account;
    }),

  openSession: (account, clientId) =>
    database.asService(async (sql) => {
      const session = { id: randomUUID(), account, clientId };
      // Puts the account at the head of the list; renewing a token leaves that order alone.
      await sql.query(`update auth.users set last_sign_in_at = now() where id = $1`, [account.id]);
      await sql.query(`insert into auth.sessions (id, user_id, client_id) values ($1, $2, $3)`, [
        session.id,
        account.id,
        clientId,
      ]);
      return { session, refreshToken: await addRefreshToken(sql, session.id) };
    }),

  renew: (refreshToken, clientId) =>
    database.asService(async (sql) => {
      // The id column here is the user's; the session's comes as session_id.
      const { rows } = await sql.query<{ session_id: string; client_id: string | null; used: boolean } & Account>(
        `select session_id, client_id, used, users.id, email, name from auth.refresh_tokens
         join auth.sessions on sessions.id = session_id join auth.users on users.id = user_id
         where digest = $1`,
        [digestOf(refreshToken)],
      );
      const found = rows[0];
      // Two nulls match, which lets a session without a browser renew.
      if (!found || found.client_id !== clientId) return "unknown";
      if (found.used) return "used";
      // Marked, not deleted, so that a second try can be told from a token that never existed.
      await sql.query(`update auth.refresh_tokens set used = true where digest = $1`, [digestOf(refreshToken)]);
      const account = { id: found.id, email: found.email, name: found.name };
      const session = { id: found.session_id, account, clientId };
      return { session, refreshToken: await addRefreshToken(sql, session.id) };
    }),

  // Without the session row the join in renew finds nothing, so the account's refresh tokens
  // become "unknown".
  endSessions: (accountId) =>
    database.asService(
      async (sql) => void (await sql.query(`delete from auth.sessions where user_id = $1`, [accountId])),
    ),
});

const addRefreshToken = async (sql: Sql, sessionId: string): Promise<string> => {
  // 24 bytes make 32 characters without padding.
  const token = randomBytes(24).toString("base64url");
  await sql.query(`insert into auth.refresh_tokens (digest, session_id) values ($1, $2)`, [digestOf(token), sessionId]);
  return token;
};

/**
 * Without a salt the same token gives the same digest, so its row can be found by it.
 */
const digestOf = (token: string): string => createHash("sha256").update(token).digest("hex");
