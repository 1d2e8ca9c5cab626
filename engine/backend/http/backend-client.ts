import { PostgrestClient } from "@supabase/postgrest-js";
import { syncFailures } from "#engine/language/failures/sync-failures.ts";
import { untilAborted } from "#engine/shared/async.ts";
import { clipUnits } from "#engine/shared/clip-text.ts";
import { failureText } from "#engine/shared/failures.ts";
import { isPlainObject, parseJson } from "#engine/shared/plain-data.ts";
import { type AttachmentBucket, createAttachmentBucket } from "./attachment-bucket.ts";
import { withoutSlash } from "./backend-routes.ts";
import { fetchWithSignal } from "./fetch-guards.ts";
import { learnServerTime } from "./server-clock.ts";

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
  readonly attachments: AttachmentBucket;
}

/** Sent when it is waited for. */
export interface BackendQuery<Data> extends PromiseLike<BackendResult<Data>> {
  abortSignal(signal: AbortSignal): this;
}

export interface RowQuery extends BackendQuery<readonly Row[]> {
  eq(column: string, value: string | number | boolean): this;
  neq(column: string, value: string | number): this;
  gt(column: string, value: string): this;
  gte(column: string, value: string): this;
  lt(column: string, value: number): this;
  lte(column: string, value: number): this;
  in(column: string, values: readonly string[]): this;
  /** Alternatives in the backend's own notation: "a.gt.1,and(a.eq.1,b.gt.2)". */
  or(filters: string): this;
  order(column: string, options?: { readonly ascending: boolean }): this;
  limit(count: number): this;
  /** Asks a change to return these columns of the rows that it touched. */
  select(columns: string): this;
}

/** A row as the backend sent it. Other editions of the app write there too: nothing of it is sure. */
export type Row = Readonly<Record<string, unknown>>;

export interface BackendResult<Data> {
  readonly data: Data | null;
  readonly error: BackendError | null;
  /** 0 when no response came. */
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
  /** Each request also obeys the signal that is handed out when it begins, even while it waits for its token. */
  readonly signal?: (() => AbortSignal) | undefined;
}

export const createBackendClient = (options: BackendClientOptions): BackendClient => {
  const send = options.signal ? fetchWithSignal(authorizedFetch(options), options.signal) : authorizedFetch(options);
  const base = withoutSlash(options.url);
  // Whoever asks also decides about a repetition: the client's own would undo every time limit and back-off.
  const rest = new PostgrestClient(`${base}/rest/v1`, { fetch: withServerTime(send), retry: false });
  return {
    from: (table) => ({
      select: (columns) => ownQuery(rest.from(table).select(columns)),
      insert: (row) => ownQuery(rest.from(table).insert(row)),
      update: (row) => ownQuery(rest.from(table).update(row)),
      upsert: (row, options) => ownQuery(rest.from(table).upsert(row, options)),
      delete: () => ownQuery(rest.from(table).delete()),
    }),
    rpc: (name, values = {}) => ownQuery(rest.rpc(name, values)),
    attachments: createAttachmentBucket(`${base}/storage/v1`, send),
  };
};

/** Only the tables let pages read when an answer was given, and no cache stands before them. */
const withServerTime =
  (send: typeof fetch): typeof fetch =>
  async (input, init) => {
    const response = await send(input, init);
    learnServerTime(response.headers.get("date"));
    return response;
  };

const authorizedFetch =
  ({ apiKey, accessToken, fetch: send }: BackendClientOptions): typeof fetch =>
  async (input, init) => {
    const token = await untilAborted(accessToken(), init?.signal);
    const headers = new Headers(init?.headers);
    headers.set("apikey", apiKey);
    if (token) headers.set("authorization", `Bearer ${token}`);
    const response = await send(input, { ...init, headers });
    return response.status < 400 ? response : await readableRefusal(response);
  };

/**
 * The words of a refusal end up on the screen. A proxy may quote the request's headers in them, or answer with a web page,
 * and the storage's library takes nothing but JSON.
 */
const readableRefusal = async (refusal: Response): Promise<Response> => {
  const text = (await refusal.text()).replace(/eyJ[\w-]+\.[\w-]+\.[\w-]*/g, "[redacted]");
  if (text === "" || parseJson(text) !== undefined) return new Response(text, refusal);
  const message = /^\s*</.test(text) ? `HTTP ${refusal.status}` : text;
  return new Response(JSON.stringify({ message }), refusal);
};

/** The library's query with errors that can be shown, and with lists of any texts. */
const ownQuery = <Query extends BackendQuery<unknown>>(query: LibraryQuery): Query => {
  const then = query.then.bind(query) as PromiseLike<BackendResult<unknown>>["then"];
  const withReadableError: typeof then = (onResult, onFailure) =>
    then((result) => {
      const failed = result.error !== null || result.status >= 400;
      return failed ? { ...result, error: readableError(result.error, result.status) } : result;
    }).then(onResult, onFailure);
  // The library's own lets quotes and backslashes through.
  const oneOf = (column: string, values: readonly string[]): unknown =>
    query.filter(column, "in", `(${values.map(quoteFilterValue).join(",")})`);
  // biome-ignore lint/suspicious/noThenProperty: a query is a thenable by design.
  return Object.assign(query, { then: withReadableError, in: oneOf }) as unknown as Query;
};

/**
 * The library takes an error as it comes. When no response came, its details are a stack trace. When the response is no JSON,
 * its message is all of it: half of the rows that were asked for.
 */
const readableError = (error: unknown, status: number): BackendError => {
  const { message, code, details, hint } = isPlainObject(error) ? error : {};
  const isUnreadable = status >= 200 && status < 300;
  return {
    message: (!isUnreadable && textOf(message)) || failureText(syncFailures.answerInvalid),
    code: textOf(code),
    details: status === 0 ? "" : textOf(details),
    hint: status === 0 ? "" : textOf(hint),
  };
};

const textOf = (value: unknown): string => (typeof value === "string" ? clipUnits(value, 500) : "");

interface LibraryQuery extends PromiseLike<unknown> {
  filter(column: string, operator: string, value: unknown): unknown;
}

/** Any text as one value of a list or of alternatives. */
export const quoteFilterValue = (value: string): string => `"${value.replace(/["\\]/g, "\\$&")}"`;
