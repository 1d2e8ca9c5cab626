import type { Table } from "./catalogue.ts";
import { listedNames } from "./filter-syntax.ts";
import { RestError } from "./rest-errors.ts";

/** The rows that a request sends: their JSON text, always a list, and the columns that it sets. */
export interface RowsBody {
  readonly text: string;
  readonly columns: readonly string[];
}

export const parseRows = (table: Table, query: URLSearchParams, text: string): RowsBody => {
  const body = parseJson(text);
  const rows: readonly unknown[] = Array.isArray(body) ? body : [body];
  if (!rows.every(isRecord)) throw unreadableBody();
  const named = query.get("columns");
  const columns = named === null ? Object.keys(rows[0] ?? {}) : listedNames(named);
  if (columns.length === 0) throw unreadableBody();
  if (named === null && rows.some((row) => !sameKeys(row, columns))) {
    throw new RestError(400, "PGRST102", "All object keys must match");
  }
  const unknown = columns.find((column) => !table.columns.has(column));
  if (unknown !== undefined) {
    const message = `Could not find the '${unknown}' column of '${table.name}' in the schema cache`;
    throw new RestError(400, "PGRST204", message);
  }
  return { text: Array.isArray(body) ? text : `[${text}]`, columns };
};

/** The arguments of a function call; an empty body is none. */
export const parseArguments = (text: string): readonly string[] => {
  const body = text === "" ? {} : parseJson(text);
  if (!isRecord(body)) throw unreadableBody();
  return Object.keys(body);
};

const parseJson = (text: string): unknown => {
  let body: unknown;
  try {
    body = JSON.parse(text);
  } catch {
    throw unreadableBody();
  }
  if (isDeeper(text, deepest)) throw new RestError(500, "54001", "stack depth limit exceeded");
  return body;
};

/** A server of its own refuses a body that is too deep for its stack. The embedded one would break, for everybody. */
const deepest = 1_000;

/** Reads the text, since that is what the database gets: of a field that comes twice, the parsed body holds only one. */
const isDeeper = (json: string, levels: number): boolean => {
  let depth = 0;
  let quoted = false;
  for (let at = 0; at < json.length && depth <= levels; at += 1) {
    const sign = json[at];
    if (sign === '"') quoted = !quoted;
    else if (sign === "\\") at += 1;
    else if (!quoted && (sign === "[" || sign === "{")) depth += 1;
    else if (!quoted && (sign === "]" || sign === "}")) depth -= 1;
  }
  return depth > levels;
};

const unreadableBody = (): RestError => new RestError(400, "PGRST102", "Empty or invalid json");

const isRecord = (value: unknown): value is Readonly<Record<string, unknown>> =>
  typeof value === "object" && value !== null && !Array.isArray(value);

const sameKeys = (row: Readonly<Record<string, unknown>>, columns: readonly string[]): boolean =>
  Object.keys(row).length === columns.length && columns.every((column) => Object.hasOwn(row, column));
