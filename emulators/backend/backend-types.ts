/** What the parts of the emulated backend share. */

/** Who a request speaks for, as its bearer token says. */
export type Caller =
  | { readonly role: "anon" }
  /** The project's own code around the database, with its secret key. */
  | { readonly role: "service_role" }
  | { readonly role: "authenticated"; readonly userId: string; readonly email: string; readonly claims: Claims };

export type Claims = Readonly<Record<string, unknown>>;

export interface Sql {
  query<Row = Readonly<Record<string, unknown>>>(
    text: string,
    values?: readonly unknown[],
  ): Promise<{ readonly rows: readonly Row[] }>;
}

export interface Database {
  /** Runs the work as one transaction with the caller's role and claims, so under row security. Rolls back when it fails. */
  as<Result>(caller: Caller, work: (sql: Sql) => Promise<Result>): Promise<Result>;
  /** Runs the work as one transaction of the backend itself, beyond row security. */
  asService<Result>(work: (sql: Sql) => Promise<Result>): Promise<Result>;
  /** Hears what the database's own triggers notify, once their transaction is done. */
  listen(channel: string, listener: (payload: string) => void): Promise<void>;
  close(): Promise<void>;
}

/**
 * Handles the requests below one prefix ("/rest/v1", "/auth/v1", …). `path` is what follows the prefix, with the query.
 * The caller is null when the bearer token is missing, expired or not ours.
 */
export type RequestHandler = (request: Request, path: string, caller: Caller | null) => Promise<Response>;
