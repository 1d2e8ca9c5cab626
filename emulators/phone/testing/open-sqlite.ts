import { SQLiteConnection } from "@capacitor-community/sqlite";
import type { SqliteConnection } from "#engine/platform/sqlite-connection.ts";
import { createSqliteOpener } from "#engine/platform/sqlite-opener.ts";
import { createSqlitePlugin } from "../native/sqlite/sqlite-plugin.ts";
import { withPromises } from "./with-promises.ts";

/** A phone's databases inside this process: the app's own opener over the public package over the emulated plugin. */
export interface TestDatabases extends Disposable {
  open(name: string): Promise<SqliteConnection>;
  /** Closes everything, as the end of the app does. What lies in a folder can be opened again. */
  close(): void;
}

/** In memory without a folder: the databases are gone once closed. */
export const openTestDatabases = (folder: string | null = null): TestDatabases => {
  const plugin = createSqlitePlugin(folder);
  const manager = new SQLiteConnection(withPromises(plugin.methods));
  return { open: createSqliteOpener(async () => manager), close: plugin.close, [Symbol.dispose]: plugin.close };
};
