import { quoteName, type Table } from "./catalogue.ts";
import { type Filter, type Operator, parseFilter } from "./filter-syntax.ts";
import { RestError, unreadable } from "./rest-errors.ts";

/** Parameters of a query that are no condition. */
const options = ["select", "order", "limit", "offset", "columns", "on_conflict"];

/** The rows that a query asks for, as SQL. Every value that the client sent is added to `values`. */
export const whereClause = (table: Table, query: URLSearchParams, values: unknown[]): string => {
  const filters = [...query].filter(([name]) => !options.includes(name));
  const tests = filters.map(([name, text]) => condition(table, parseFilter(name, text), values));
  return tests.length === 0 ? "" : `where ${tests.join(" and ")}`;
};

/** A column by the name that a client sent, with its table, so that it never means a field of the body. */
export const columnOf = (table: Table, name: string): string => `${quoteName(table.name)}.${bareColumn(table, name)}`;

export const bareColumn = (table: Table, name: string): string => {
  if (!table.columns.has(name)) throw new RestError(400, "42703", `column ${table.name}.${name} does not exist`);
  return quoteName(name);
};

const condition = (table: Table, filter: Filter, values: unknown[]): string => {
  const not = filter.negated ? "not " : "";
  if ("join" in filter) {
    return `${not}(${filter.filters.map((inner) => condition(table, inner, values)).join(` ${filter.join} `)})`;
  }
  const column = columnOf(table, filter.column);
  const type = table.columns.get(filter.column);
  if (filter.operator === "is") return `${not}${column} is ${stateOf(filter.value)}`;
  // No client compares JSON, and a value that is too deep would break the embedded database.
  if (type === "jsonb") throw unreadable("filter", `${filter.column}.${filter.operator}`);
  if (filter.operator === "in") return `${not}${column} = any ($${values.push(filter.values)}::text[]::${type}[])`;
  return `${not}${column} ${comparisons[filter.operator]} $${values.push(filter.value)}::text::${type}`;
};

const comparisons = { eq: "=", neq: "<>", gt: ">", gte: ">=", lt: "<", lte: "<=" } satisfies Record<
  Exclude<Operator, "is">,
  string
>;

const states = new Map(
  Object.entries({ null: "null", not_null: "not null", true: "true", false: "false", unknown: "unknown" }),
);

const stateOf = (text: string): string => {
  const state = states.get(text);
  if (!state) throw unreadable("filter", `is.${text}`);
  return state;
};
