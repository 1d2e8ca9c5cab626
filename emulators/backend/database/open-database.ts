/*
 * Joins the folder's lock, the engine, prepared statements and the background timers into one
 * database. Work runs in a transaction and receives a query function that lasts as long as that
 * transaction; a caller's role and claims are set first, in the same one.
 */
import { join } from "node:path";
import type { Caller, Database, Sql } from "../backend-types.ts";
import { startBackgroundWork } from "./background-work.ts";
import { lockFolder } from "./lock-folder.ts";
import { prepareStatements } from "./prepared-statements.ts";
import { startPostgres } from "./start-postgres.ts";

/** Opens the hosted backend's database: in the folder, which survives a restart, or in memory. */
export const openDatabase = async ({ folder }: { readonly folder?: string | undefined } = {}): Promise<Database> => {
  const release = folder ? lockFolder(folder) : () => undefined;
  // A failed start must give the lock back, or other processes would be refused as long as this
  // one lives.
  const postgres = await startPostgres(folder && join(folder, "postgres")).catch((error: unknown) => {
    release();
    throw error;
  });

  const run = prepareStatements(postgres);
  const transaction = <Result>(work: (sql: Sql) => Promise<Result>): Promise<Result> =>
    postgres.transaction((open) =>
      work({
        query: async <Row>(text: string, values: readonly unknown[] = []) => {
          // Statements go to the engine itself, not through the open transaction, so a late query
          // would otherwise run outside it.
          if (open.closed) throw new Error("The transaction is over");
          return { rows: await run<Row>(text, values) };
        },
      }),
    );

  const stopBackgroundWork = startBackgroundWork(postgres);
  return {
    as: (caller, work) =>
      transaction(async (sql) => {
        // The last argument, true, ends each setting with the transaction, so the next work does
        // not inherit it.
        await sql.query("select set_config('role', $1, true), set_config('request.jwt.claims', $2, true)", [
          caller.role,
          JSON.stringify(claimsOf(caller)),
        ]);
        return work(sql);
      }),
    asService: transaction,
    listen: async (channel, listener) => void (await postgres.listen(channel, listener)),
    // The timers stop before the engine they query, and the lock goes last, when the engine has
    // let go of the files.
    close: async () => {
      stopBackgroundWork();
      await postgres.close();
      release();
    },
  };
};

const claimsOf = (caller: Caller) =>
  caller.role === "authenticated"
    ? { ...caller.claims, sub: caller.userId, email: caller.email, role: "authenticated" }
    : { role: caller.role };
