/*
 * Lays out the database for codebases and wraps one transaction in the operations on its rows.
 * Files and bindings carry the codebase's id, and a codebase lives as long as a binding names it.
 * Files are written before the row that lists their codebase, so an interrupted import leaves
 * files without a row, which the clearing of unused codebases also finds. Keys begin with an id
 * and ":", so what belongs together lies side by side and can be read or deleted as one range.
 */
import { codebaseFailures } from "#engine/language/failures/codebase-failures.ts";
import { requestToPromise } from "#engine/platform/object-database.ts";
import { failureText } from "#engine/shared/failures.ts";
import type { ExtractedFile } from "./archive/archive-text-files.ts";
import type { CodebaseFile, CodebaseWorkspace } from "./codebase-records.ts";

/** Conversations on the canvas use the codebase. */
interface CodebaseBinding {
  /** The canvas's id, ":" and the codebase's. */
  readonly key: string;
  readonly canvasId: string;
  readonly workspaceId: string;
}

export const tableNames = ["workspaces", "files", "bindings"] as const;
/** All that tells which codebases there are. They can be read while the files of a further one are written. */
export const listTables = ["workspaces", "bindings"] as const satisfies readonly (typeof tableNames)[number][];

/**
 * A table that exists is left as it is, so the function can run again on a later upgrade. A change
 * to the key or the indexes of such a table does not reach it this way.
 */
export const createTables = (database: IDBDatabase): void => {
  const create = (name: (typeof tableNames)[number], keyPath: string, indexes: readonly string[], unique = false) => {
    if (database.objectStoreNames.contains(name)) return;
    const store = database.createObjectStore(name, { keyPath });
    for (const index of indexes) store.createIndex(index, index, { unique });
  };
  // The unique index makes the database itself refuse a second row with the same source, even if a
  // caller has not looked first.
  create("workspaces", "id", ["source"], true);
  create("files", "key", ["workspaceId"]);
  create("bindings", "key", ["canvasId", "workspaceId"]);
};

/** The rows within one transaction. What returns nothing is done by its end, or fails it. */
export class CodebaseTables {
  readonly #transaction: IDBTransaction;

  constructor(transaction: IDBTransaction) {
    this.#transaction = transaction;
  }

  workspace(id: string): Promise<CodebaseWorkspace | undefined> {
    return result(this.#table("workspaces").get(id));
  }

  workspaceFrom(source: string): Promise<CodebaseWorkspace | undefined> {
    return result(this.#table("workspaces").index("source").get(source));
  }

  /** Its files must be there already: with this row they count. */
  addWorkspace(workspace: CodebaseWorkspace): void {
    this.#table("workspaces").add(workspace);
  }

  addFiles(workspaceId: string, files: readonly ExtractedFile[]): void {
    for (const file of files) {
      const row: CodebaseFile = { ...file, key: fileKey(workspaceId, file.path), workspaceId };
      // With `put`, a path that occurs twice keeps the later file, where `add` would fail the
      // transaction.
      this.#table("files").put(row);
    }
  }

  deleteFiles(workspaceId: string): void {
    this.#table("files").delete(keysBelow(workspaceId));
  }

  /** Also the files of an import during which the app ended. */
  async deleteUnusedWorkspaces(): Promise<void> {
    // Two sets of ids are joined: listed codebases, and those of which there are just files.
    // Either kind is deleted unless a binding names it.
    const ids = new Set((await result(this.#table("workspaces").getAllKeys())).map(String));
    for (const id of await this.#workspaceIdsOfFiles()) ids.add(id);
    for (const id of ids) await this.deleteIfUnused(id);
  }

  #workspaceIdsOfFiles(): Promise<readonly string[]> {
    // A key cursor with "nextunique" stops once for each codebase and loads no contents: 300 files
    // of two codebases take two stops.
    const request = this.#table("files").index("workspaceId").openKeyCursor(null, "nextunique");
    const ids: string[] = [];
    return new Promise((done, fail) => {
      request.onerror = () => fail(request.error ?? new Error(failureText(codebaseFailures.storageFailed)));
      // Runs again after each `continue`, and a last time with null when there are no more ids.
      request.onsuccess = () => {
        const cursor = request.result;
        if (!cursor) return done(ids);
        ids.push(String(cursor.key));
        cursor.continue();
      };
    });
  }

  async deleteIfUnused(workspaceId: string): Promise<void> {
    // The count belongs to the same transaction as the deletion, so no other one can bind the
    // codebase in between. Requests run in the order they were made, so an `unbind` just before is
    // already counted. The transaction must be writable and include all three tables.
    const uses = await result(this.#table("bindings").index("workspaceId").count(workspaceId));
    if (uses > 0) return;
    this.deleteFiles(workspaceId);
    this.#table("workspaces").delete(workspaceId);
  }

  /** In the order of their ids. */
  async workspaceIdsOf(canvasId: string): Promise<readonly string[]> {
    // Rows with the same index value come in the order of their primary keys. These begin alike
    // with the canvas's id, so the codebase's id decides.
    const bindings: readonly CodebaseBinding[] = await result(
      this.#table("bindings").index("canvasId").getAll(canvasId),
    );
    return bindings.map(({ workspaceId }) => workspaceId);
  }

  bind(canvasId: string, workspaceId: string): void {
    const binding: CodebaseBinding = { key: bindingKey(canvasId, workspaceId), canvasId, workspaceId };
    // Fails the transaction if the binding exists, so the caller must leave out the ids that the
    // canvas uses already.
    this.#table("bindings").add(binding);
  }

  unbind(canvasId: string, workspaceId: string): void {
    // Deleting a key that is not there succeeds, so a repeated call does no harm.
    this.#table("bindings").delete(bindingKey(canvasId, workspaceId));
  }

  file(workspaceId: string, path: string): Promise<CodebaseFile | undefined> {
    return result(this.#table("files").get(fileKey(workspaceId, path)));
  }

  /** Without their contents. */
  async filePaths(workspaceId: string): Promise<readonly string[]> {
    const keys = await result(this.#table("files").index("workspaceId").getAllKeys(workspaceId));
    // The index yields primary keys. The prefix is cut off by its length, since a path may itself
    // contain ":". With the id "ab", "ab:src/a.ts" loses three characters and becomes "src/a.ts".
    return keys.map((key) => String(key).slice(fileKey(workspaceId, "").length));
  }

  /** One after the other, until the visitor has seen enough and returns false. */
  visitFiles(workspaceId: string, scope: string, visit: (file: CodebaseFile) => boolean): Promise<void> {
    // For the scope "src" the range takes in "src" and "src/a.ts", but also "src-old/a.ts",
    // because "-" comes before "0". The visitor has to pass over such neighbours itself.
    const request = this.#table("files").openCursor(keysBelow(workspaceId, scope));
    return new Promise((done, fail) => {
      request.onerror = () => fail(request.error ?? new Error(failureText(codebaseFailures.scanFailed)));
      request.onsuccess = () => {
        const cursor = request.result;
        try {
          // `continue` must be called before the handler returns, or the transaction may end. That
          // is why the visitor answers at once and not with a promise.
          if (cursor && visit(cursor.value)) cursor.continue();
          else done();
        } catch (error) {
          // An exception in an event handler would not reach the promise by itself, and the caller
          // would wait without end.
          fail(error);
        }
      };
    });
  }

  #table(name: (typeof tableNames)[number]): IDBObjectStore {
    // Throws for a table that the transaction was not opened with. A body that runs with "files"
    // alone can therefore call nothing that touches the other two.
    return this.#transaction.objectStore(name);
  }
}

const result = <Result>(request: IDBRequest<Result>): Promise<Result> =>
  requestToPromise(request, failureText(codebaseFailures.storageFailed));

/**
 * The id comes first so that a codebase's files form one unbroken range. The ranges for visiting
 * and deleting depend on this order and on the ":".
 */
const fileKey = (workspaceId: string, path: string): string => `${workspaceId}:${path}`;

const bindingKey = (canvasId: string, workspaceId: string): string => `${canvasId}:${workspaceId}`;

/** Of all files, or of the file or folder `scope` and a few neighbours: ";" follows ":", and "0" follows "/". */
const keysBelow = (workspaceId: string, scope = ""): IDBKeyRange =>
  scope
    ? IDBKeyRange.bound(fileKey(workspaceId, scope), fileKey(workspaceId, `${scope}0`), false, true)
    : IDBKeyRange.bound(`${workspaceId}:`, `${workspaceId};`, false, true);
