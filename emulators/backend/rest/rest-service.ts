/*
 * Answers HTTP requests for rows and functions of the database. A request's path picks a table or
 * function from the catalogue, its method and query become a statement, and its headers shape the
 * response. Statements run inside `database.as`, with the caller's rights. Refusals are thrown
 * from any depth and become responses in one place, at the handler that `createRestService`
 * returns.
 */
import type { Caller, Database, RequestHandler, Sql } from "../backend-types.ts";
import { type Catalogue, readCatalogue, type Table } from "./catalogue.ts";
import { functionCall } from "./function-calls.ts";
import { parseRows } from "./request-bodies.ts";
import { errorResponse, RestError, unauthorized } from "./rest-errors.ts";
import {
  countRows,
  deleteRows,
  insertRows,
  type Statement,
  selectedColumns,
  selectRows,
  updateRows,
} from "./row-statements.ts";

/** The database over HTTP as a hosted project offers it: "/<table>?<conditions>" for rows, "/rpc/<name>" for functions. */
export const createRestService = (database: Database): RequestHandler => {
  // Read on the first request that needs it and then kept. Holding the promise, not its result,
  // lets requests that arrive meanwhile share one reading.
  let catalogue: Promise<Catalogue> | undefined;

  const respond = async (request: Request, path: string, caller: Caller): Promise<Response> => {
    const { pathname, searchParams: query } = new URL(path, "http://localhost");
    // "/rpc/claim" gives "rpc/" and "claim"; "/nodes" gives undefined and "nodes". The name is not
    // decoded, so it must stand in the path just as the catalogue has it.
    const [, isFunction, name = ""] = /^\/(rpc\/)?(.*)$/.exec(pathname) ?? [];
    refuseOtherSchemas(request);
    const text = await request.text();
    catalogue ??= readCatalogue(database);
    if (isFunction) {
      if (request.method !== "POST") throw unsupportedMethod(request.method);
      const call = functionCall(await catalogue, name, text);
      return database.as(caller, (sql) => callFunction(sql, call));
    }
    const table = (await catalogue).tables.get(name);
    if (!table) {
      throw new RestError(404, "PGRST205", `Could not find the table 'public.${name}' in the schema cache`);
    }
    const wishes = wishesOf(request.headers);
    if (request.method === "GET" || request.method === "HEAD") {
      return database.as(caller, (sql) => readRows(sql, table, query, wishes, request.method === "HEAD"));
    }
    // Built before the database is entered, so a body or condition that is refused here costs no
    // query.
    const statement = writeStatement(request.method, table, query, text, wishes);
    const status = request.method === "POST" ? 201 : 200;
    return database.as(caller, (sql) => writeRows(sql, table, query, wishes, statement, status));
  };

  return async (request, path, caller) => {
    if (!caller) return unauthorized();
    try {
      // Without `await` a rejected promise would leave the `try` block, and the refusal would
      // never become a response.
      return await respond(request, path, caller);
    } catch (error) {
      return errorResponse(error, caller);
    }
  };
};

/** A client may name the schema that it means. The inner ones are not served. */
const refuseOtherSchemas = ({ headers }: Request): void => {
  const schema = headers.get("accept-profile") ?? headers.get("content-profile") ?? "public";
  if (schema !== "public") throw new RestError(406, "PGRST106", `Invalid schema: ${schema}`);
};

/** How the client wants its response, by its headers. */
interface Wishes {
  /** One object in place of a list; anything but one row is then an error, and a write is taken back. */
  readonly single: boolean;
  /**
   * Without this a write answers with a status and no body.
   */
  readonly writtenRows: boolean;
  /**
   * Counts all rows that meet the conditions, not just those within the limit.
   */
  readonly total: boolean;
  readonly onDuplicates: "fail" | "merge" | "ignore";
}

/**
 * The header may hold several preferences parted by commas; unknown ones are passed over, and a
 * missing header means none.
 */
const wishesOf = (headers: Headers): Wishes => {
  const preferences = (headers.get("prefer") ?? "").split(/\s*,\s*/);
  return {
    single: headers.get("accept")?.startsWith("application/vnd.pgrst.object+json") ?? false,
    writtenRows: preferences.includes("return=representation"),
    total: preferences.includes("count=exact"),
    onDuplicates: preferences.includes("resolution=merge-duplicates")
      ? "merge"
      : preferences.includes("resolution=ignore-duplicates")
        ? "ignore"
        : "fail",
  };
};

const callFunction = async (sql: Sql, { text, values }: Statement): Promise<Response> => {
  // An empty text marks a function without a result and gives 204. SQL null is a result, and
  // becomes the JSON text "null".
  const { rows } = await sql.query<{ body: string | null }>(text, values);
  const body = rows[0]?.body ?? "null";
  return body === "" ? new Response(null, { status: 204 }) : json(body, 200);
};

const readRows = async (
  sql: Sql,
  table: Table,
  query: URLSearchParams,
  wishes: Wishes,
  headOnly: boolean,
): Promise<Response> => {
  const { body, count } = await listed(sql, selectRows(table, query), wishes);
  let total = "*";
  if (wishes.total) {
    const { text, values } = countRows(table, query);
    total = String((await sql.query<{ total: number }>(text, values)).rows[0]?.total);
  }
  const first = Number(query.get("offset") ?? 0);
  const range = count > 0 ? `${first}-${first + count - 1}` : "*";
  // HEAD runs the same queries as GET, so its range and total agree; only the body is dropped.
  return json(headOnly ? null : body, 200, { "content-range": `${range}/${total}` });
};

const writeStatement = (
  method: string,
  table: Table,
  query: URLSearchParams,
  text: string,
  { onDuplicates }: Wishes,
): Statement => {
  if (method === "POST") return insertRows(table, query, parseRows(table, query, text), onDuplicates);
  if (method === "PATCH") return updateRows(table, query, parseRows(table, query, text));
  if (method === "DELETE") return deleteRows(table, query);
  throw unsupportedMethod(method);
};

const writeRows = async (
  sql: Sql,
  table: Table,
  query: URLSearchParams,
  wishes: Wishes,
  { text, values }: Statement,
  status: number,
): Promise<Response> => {
  if (!wishes.writtenRows) {
    await sql.query(text, values);
    return new Response(null, { status: status === 201 ? 201 : 204 });
  }
  // "returning" makes the write yield rows, so `listed` can wrap it just as it wraps a select.
  const written = { text: `${text} returning ${selectedColumns(table, query)}`, values };
  return json((await listed(sql, written, wishes)).body, status);
};

/** The database writes the JSON itself: its numbers and times then have the form that clients know. */
const listed = async (sql: Sql, { text, values }: Statement, { single }: Wishes) => {
  // `json_agg` over no rows is null, hence the empty list in its place.
  const { rows } = await sql.query<{ body: string; count: number }>(
    `with found_rows as (${text}) select coalesce(json_agg(found_rows), '[]')::text as body, count(*)::int as count from found_rows`,
    values,
  );
  const { body, count } = rows[0] ?? { body: "[]", count: 0 };
  if (!single) return { body, count };
  // For a write the statement has already run here. The error has to leave the callback of
  // `database.as`, or the change would stay.
  if (count !== 1) {
    const message = "Cannot coerce the result to a single JSON object";
    throw new RestError(406, "PGRST116", message, `The result contains ${count} rows`);
  }
  // The text is a list of one, "[{…}]", so cutting its first and last character leaves the object.
  return { body: body.slice(1, -1), count };
};

const json = (body: string | null, status: number, headers: Readonly<Record<string, string>> = {}): Response =>
  new Response(body, { status, headers: { "content-type": "application/json; charset=utf-8", ...headers } });

const unsupportedMethod = (method: string): RestError =>
  new RestError(405, "PGRST117", `Unsupported HTTP method: ${method}`);
