import { PostgrestClient } from "@supabase/postgrest-js";
import { serveNetwork } from "#emulators/network/serve-network.ts";
import type { Caller, Database } from "../backend-types.ts";
import { openDatabase } from "../database/open-database.ts";
import { createRestService } from "../rest/rest-service.ts";

/** A database in memory behind a real HTTP listener, and the public client signed in as one of its accounts. */
export interface RestServer {
  readonly url: string;
  readonly database: Database;
  readonly ada: Account;
  readonly bob: Account;
  /** Has the project's public key, but no session. */
  readonly visitor: PostgrestClient;
  /** Has a token that is not valid any more. */
  readonly stranger: PostgrestClient;
  close(): Promise<void>;
}

export interface Account {
  readonly id: string;
  readonly client: PostgrestClient;
}

const origin = "https://rest.test";

export const serveRest = async (): Promise<RestServer> => {
  const database = await openDatabase();
  const rest = createRestService(database);
  const network = await serveNetwork([
    {
      name: "rest",
      origins: [origin],
      handle: (request) => rest(request, request.url.slice(origin.length), callerOf(request)),
    },
  ]);
  const url = network.routes[origin] ?? "";
  const client = (token: string) =>
    new PostgrestClient(url, { headers: { authorization: `Bearer ${token}` }, retry: false });
  const account = async (email: string): Promise<Account> => {
    const text = "insert into auth.users (email) values ($1) returning id";
    const { rows } = await database.asService((sql) => sql.query<{ id: string }>(text, [email]));
    const id = rows[0]?.id ?? "";
    return { id, client: client(id) };
  };
  return {
    url,
    database,
    ada: await account("ada@example.com"),
    bob: await account("bob@example.com"),
    visitor: client("anon"),
    stranger: client("expired"),
    close: async () => {
      await network.close();
      await database.close();
    },
  };
};

/** Signing in is another part's work: here an account's id is its token. */
const callerOf = (request: Request): Caller | null => {
  const token = request.headers.get("authorization")?.replace("Bearer ", "") ?? "expired";
  if (token === "expired") return null;
  return token === "anon" ? { role: "anon" } : { role: "authenticated", userId: token, email: "", claims: {} };
};
