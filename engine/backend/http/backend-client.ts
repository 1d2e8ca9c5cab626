import { PostgrestClient } from "@supabase/postgrest-js";
import { StorageClient } from "@supabase/storage-js";

/** One account's way to the hosted backend's tables, functions and files. Requests that fail are results, too. */
export interface BackendClient {
  from(table: string): {
    select(columns: string): RowQuery;
    insert(row: object): RowQuery;
    update(row: object): RowQuery;
    upsert(row: object, options: { readonly onConflict: string }): RowQuery;
    delete(): RowQuery;
  };
  rpc(name: string, values?: Readonly<Record<string, unknown>>): BackendQuery<unknown>;
  /** The bucket "attachments". */
  readonly attachments: AttachmentBucket;
}

export type AttachmentBucket = ReturnType<StorageClient["from"]>;

/** Sent when it is waited for. */
export interface BackendQuery<Data> extends PromiseLike<BackendResult<Data>> {
  abortSignal(signal: AbortSignal): this;
}

export interface RowQuery extends BackendQuery<readonly Row[]> {
  eq(column: string, value: string | number): this;
  neq(column: string, value: string | number): this;
  lt(column: string, value: number): this;
  lte(column: string, value: number): this;
  in(column: string, values: readonly string[]): this;
  /** Alternatives in the backend's own notation: "a.gt.1,and(a.eq.1,b.gt.2)". */
  or(filters: string): this;
  order(column: string): this;
  limit(count: number): this;
  /** Asks a change to answer these columns of the rows that it touched. */
  select(columns: string): this;
}

/** A row as the backend sent it. Other editions of the app write there too: nothing of it is sure. */
export type Row = Readonly<Record<string, unknown>>;

export interface BackendResult<Data> {
  readonly data: Data | null;
  readonly error: BackendError | null;
  /** 0 when no answer came. */
  readonly status: number;
  readonly statusText: string;
}

export interface BackendError {
  readonly message: string;
  readonly code: string;
  readonly details: string;
  readonly hint: string;
}

export interface BackendClientOptions {
  readonly url: string;
  readonly apiKey: string;
  /** Asked before each request; null sends it without an account. */
  readonly accessToken: () => Promise<string | null>;
  readonly fetch: typeof fetch;
}

export const createBackendClient = ({ url, apiKey, accessToken, fetch: send }: BackendClientOptions): BackendClient => {
  const authorizedFetch: typeof fetch = async (input, init) => {
    const token = await accessToken();
    const headers = new Headers(init?.headers);
    headers.set("apikey", apiKey);
    if (token) headers.set("authorization", `Bearer ${token}`);
    return send(input, { ...init, headers });
  };
  const base = url.replace(/\/+$/, "");
  // Whoever asks also decides about a repetition: the client's own would undo every time limit and back-off.
  const rest = new PostgrestClient(`${base}/rest/v1`, { fetch: authorizedFetch, retry: false });
  return {
    from: (table) => ({
      select: (columns) => untraced(rest.from(table).select(columns)),
      insert: (row) => untraced(rest.from(table).insert(row)),
      update: (row) => untraced(rest.from(table).update(row)),
      upsert: (row, options) => untraced(rest.from(table).upsert(row, options)),
      delete: () => untraced(rest.from(table).delete()),
    }),
    rpc: (name, values = {}) => untraced(rest.rpc(name, values)),
    attachments: new StorageClient(`${base}/storage/v1`, {}, authorizedFetch).from("attachments"),
  };
};

/**
 * The query with the results of ours. When no answer came, the library's own details are a stack trace, and whoever
 * words the error would show it.
 */
const untraced = <Query extends BackendQuery<unknown>>(query: PromiseLike<unknown>): Query => {
  const then = query.then.bind(query) as PromiseLike<BackendResult<unknown>>["then"];
  const withoutTrace: PromiseLike<BackendResult<unknown>>["then"] = (onResult, onFailure) =>
    then((result) =>
      result.error && result.status === 0 ? { ...result, error: { ...result.error, details: "", hint: "" } } : result,
    ).then(onResult, onFailure);
  // biome-ignore lint/suspicious/noThenProperty: a query is a thenable by design.
  return Object.assign(query, { then: withoutTrace }) as unknown as Query;
};
