/*
 * Turns a table, a query and a parsed body into the SQL for reading, counting and writing rows.
 * Table and column names are checked against the catalogue and quoted, while bodies travel as one
 * JSON value that the database unpacks by the columns' types. The list of values is shared with
 * `whereClause`, so its order has to agree with the numbered places in the text.
 */
import { quoteName, type Table } from "./catalogue.ts";
import { bareColumn, columnOf, whereClause } from "./conditions.ts";
import { listedNames } from "./filter-syntax.ts";
import type { RowsBody } from "./request-bodies.ts";
import { RestError, unreadable } from "./rest-errors.ts";

/** One SQL statement. What a client sent stands in the values; the text holds names of the catalogue alone. */
export interface Statement {
  readonly text: string;
  readonly values: readonly unknown[];
}

/** What a hosted project gives at most, whatever a client asks for. */
const maxRows = 1_000;

export const selectRows = (table: Table, query: URLSearchParams): Statement => {
  const values: unknown[] = [];
  // A limit of 20 stays 20; 5,000 or none at all becomes 1,000. Limit and offset may stand in the
  // text itself because `wholeNumber` lets only digits through.
  const limit = Math.min(wholeNumber(query, "limit") ?? maxRows, maxRows);
  const text = `select ${selectedColumns(table, query)} from ${source(table)} ${whereClause(table, query, values)}
    ${orderClause(table, query)} limit ${limit} offset ${wholeNumber(query, "offset") ?? 0}`;
  return { text, values };
};

export const countRows = (table: Table, query: URLSearchParams): Statement => {
  const values: unknown[] = [];
  // Uses the same conditions as `selectRows` but no limit or offset, so the total does not depend
  // on the page.
  return { text: `select count(*)::int as total from ${source(table)} ${whereClause(table, query, values)}`, values };
};

export type OnDuplicates = "fail" | "merge" | "ignore";

export const insertRows = (
  table: Table,
  query: URLSearchParams,
  { text, columns }: RowsBody,
  onDuplicates: OnDuplicates,
): Statement => {
  // Only the columns sent are named, so the database fills the others with their defaults. A named
  // column that one row lacks is null there.
  const names = columns.map(quoteName).join(", ");
  return {
    text: `insert into ${source(table)} (${names}) select ${names}
      from json_to_recordset($1::text::json) as body (${definitions(table, columns)})
      ${conflictClause(table, query, columns, onDuplicates)}`,
    values: [text],
  };
};

export const updateRows = (table: Table, query: URLSearchParams, { text, columns }: RowsBody): Statement => {
  // The body has to be the first value, as the text refers to it as $1; values of the conditions
  // come after it.
  const values: unknown[] = [text];
  const changes = columns.map(quoteName).map((name) => `${name} = body.${name}`);
  return {
    text: `update ${source(table)} set ${changes.join(", ")}
      from json_to_recordset($1::text::json) as body (${definitions(table, columns)})
      ${chosenRows("UPDATE", table, query, values)}`,
    values,
  };
};

export const deleteRows = (table: Table, query: URLSearchParams): Statement => {
  const values: unknown[] = [];
  return { text: `delete from ${source(table)} ${chosenRows("DELETE", table, query, values)}`, values };
};

/** As a hosted project does, refuses a write that would meet every row: its client lost a condition. */
const chosenRows = (verb: string, table: Table, query: URLSearchParams, values: unknown[]): string => {
  const where = whereClause(table, query, values);
  if (!where) throw new RestError(400, "21000", `${verb} requires a WHERE clause`);
  return where;
};

/** The columns that a response holds. */
export const selectedColumns = (table: Table, query: URLSearchParams): string =>
  listedNames(query.get("select") || "*")
    .flatMap((name) => (name === "*" ? [...table.columns.keys()] : [name]))
    .map((name) => columnOf(table, name))
    .join(", ");

const source = (table: Table): string => `public.${quoteName(table.name)}`;

/**
 * The types come from the catalogue, so a field that does not fit its column fails in the
 * database.
 */
const definitions = (table: Table, columns: readonly string[]): string =>
  columns.map((name) => `${quoteName(name)} ${table.columns.get(name)}`).join(", ");

const conflictClause = (
  table: Table,
  query: URLSearchParams,
  columns: readonly string[],
  onDuplicates: OnDuplicates,
): string => {
  const named = query.get("on_conflict");
  // Without "on_conflict" the primary key decides what counts as a duplicate. A table that has
  // none gets a plain insert.
  const key = (named === null ? table.primaryKey : listedNames(named)).map((name) => bareColumn(table, name));
  if (onDuplicates === "fail" || key.length === 0) return "";
  // Sets just the columns that were sent; the stored row keeps its other values.
  const changes = columns.map(quoteName).map((name) => `${name} = excluded.${name}`);
  const resolution = onDuplicates === "merge" ? `update set ${changes.join(", ")}` : "nothing";
  return `on conflict (${key.join(", ")}) do ${resolution}`;
};

const orderClause = (table: Table, query: URLSearchParams): string => {
  const order = query.get("order");
  if (!order) return "";
  const terms = order.split(",").map((term) => {
    // "updated_at.desc.nullslast" gives the column, "desc" and "last", and ends as "desc nulls
    // last". The pattern admits no other words for direction or nulls, which is why they can go
    // into the SQL as they are.
    const [, name, direction = "asc", nulls] =
      /^"?([^".]+)"?(?:\.(asc|desc))?(?:\.nulls(first|last))?$/.exec(term) ?? [];
    if (!name) throw unreadable("order", order);
    return `${columnOf(table, name)} ${direction}${nulls ? ` nulls ${nulls}` : ""}`;
  });
  return `order by ${terms.join(", ")}`;
};

const wholeNumber = (query: URLSearchParams, name: string): number | null => {
  const text = query.get(name);
  if (text === null) return null;
  // Fifteen digits stay below 2^53, so the number is exact. A sign, a fraction or an empty text is
  // refused, while a missing parameter is null and leaves the default to the caller.
  if (!/^\d{1,15}$/.test(text)) throw unreadable(name, text);
  return Number(text);
};
