export interface ObjectDatabaseOptions {
  readonly name: string;
  /** Creates the stores that are missing. */
  readonly upgrade: (database: IDBDatabase) => void;
  /** The message when the browser cannot open the database and gives no reason. */
  readonly openFailure: string;
  /** Asks the browser once not to clear the site's data when space runs short. */
  readonly persistent?: boolean;
}

/**
 * A database in the web view, opened at first use. The browser may close it at any time, above all while the app sleeps:
 * then it is opened again, and work that met the loss is done once more.
 */
export class ObjectDatabase {
  readonly #options: ObjectDatabaseOptions;
  #connection: Promise<IDBDatabase> | null = null;
  #persistenceRequested = false;

  constructor(options: ObjectDatabaseOptions) {
    this.#options = options;
  }

  /** The open connection, shared by all who ask while it lasts. */
  connect(): Promise<IDBDatabase> {
    if (this.#connection) return this.#connection;
    this.#requestPersistence();
    const connection = openIndexedDb(this.#options);
    this.#connection = connection;
    connection.then(
      (database) => {
        const close = (): void => this.#discard(connection);
        database.addEventListener("close", close);
        // Another page wants to change or delete the database and waits for this connection.
        database.addEventListener("versionchange", close);
      },
      () => this.#discard(connection),
    );
    return connection;
  }

  /**
   * Runs the body inside one transaction and resolves when that is complete; a failed body undoes it. The body may await
   * requests of the transaction and nothing else, or the transaction ends under it. A body that also acts outside the
   * database says so by `repeatable: false`; once begun it is not run again.
   */
  transaction<Result>(
    stores: string | readonly string[],
    mode: "readonly" | "readwrite",
    body: (transaction: IDBTransaction) => Result | Promise<Result>,
    { repeatable = true, abortMessage }: { readonly repeatable?: boolean; readonly abortMessage?: string } = {},
  ): Promise<Result> {
    let begun = false;
    const attempt = (database: IDBDatabase): Promise<Result> => {
      const transaction = database.transaction(typeof stores === "string" ? stores : [...stores], mode);
      begun = true;
      return runTransaction(transaction, body, abortMessage);
    };
    return this.#withConnection(attempt, () => repeatable || !begun);
  }

  async #withConnection<Result>(
    use: (database: IDBDatabase) => Promise<Result>,
    mayRepeat: () => boolean,
  ): Promise<Result> {
    for (let attempt = 1; ; attempt += 1) {
      const connection = this.connect();
      try {
        return await use(await connection);
      } catch (error) {
        if (!isLostDatabaseConnection(error)) throw error;
        this.#discard(connection);
        if (attempt === 2 || !mayRepeat()) throw error;
      }
    }
  }

  #discard(connection: Promise<IDBDatabase>): void {
    if (this.#connection === connection) this.#connection = null;
    connection.then(
      (database) => database.close(),
      () => undefined,
    );
  }

  #requestPersistence(): void {
    if (!this.#options.persistent || this.#persistenceRequested) return;
    this.#persistenceRequested = true;
    globalThis.navigator?.storage?.persist?.().catch(() => undefined);
  }
}

const openIndexedDb = ({ name, upgrade, openFailure }: ObjectDatabaseOptions): Promise<IDBDatabase> =>
  new Promise((resolve, reject) => {
    const request = indexedDB.open(name, 1);
    request.onupgradeneeded = () => upgrade(request.result);
    request.onsuccess = () => resolve(request.result);
    request.onerror = () => reject(request.error ?? new Error(openFailure));
  });

/** Returns the body's result once the transaction is complete. A failed body aborts it, and the call fails with the body's error. */
const runTransaction = async <Result>(
  transaction: IDBTransaction,
  body: (transaction: IDBTransaction) => Result | Promise<Result>,
  abortMessage = "IndexedDB transaction aborted",
): Promise<Result> => {
  const completed = new Promise<void>((resolve, reject) => {
    transaction.oncomplete = () => resolve();
    transaction.onabort = () => reject(transaction.error ?? new DOMException(abortMessage, "AbortError"));
  });
  completed.catch(() => undefined);
  let result: Result;
  try {
    result = await body(transaction);
  } catch (error) {
    abortQuietly(transaction);
    await completed.catch(() => undefined);
    throw error;
  }
  await completed;
  return result;
};

const abortQuietly = (transaction: IDBTransaction): void => {
  try {
    transaction.abort();
  } catch {
    // It has ended by itself already.
  }
};

export const requestToPromise = <Result>(
  request: IDBRequest<Result>,
  failure = "IndexedDB request failed",
): Promise<Result> =>
  new Promise((resolve, reject) => {
    request.onsuccess = () => resolve(request.result);
    request.onerror = () => reject(request.error ?? new Error(failure));
  });

const lossNames = new Set(["InvalidStateError", "TransactionInactiveError", "AbortError"]);
const lossMessages =
  /connection to indexed database server lost|database connection is closing|database connection lost/i;

/** Whether the browser has closed the database under the work that failed. */
export const isLostDatabaseConnection = (error: unknown): boolean =>
  error instanceof Error && (lossNames.has(error.name) || lossMessages.test(error.message));
