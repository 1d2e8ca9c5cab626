import type { Database } from "../backend-types.ts";

/** What the REST interface offers: the tables, views and functions of the schema "public". Names in SQL come from here. */
export interface Catalogue {
  readonly tables: ReadonlyMap<string, Table>;
  readonly functions: ReadonlyMap<string, DatabaseFunction>;
}

export interface Table {
  readonly name: string;
  /** Each column's type as SQL writes it, in the table's order. */
  readonly columns: ReadonlyMap<string, string>;
  /** Empty for a view. */
  readonly primaryKey: readonly string[];
}

export interface DatabaseFunction {
  /** Each parameter's type as SQL writes it. All of them have to be given. */
  readonly parameters: ReadonlyMap<string, string>;
  readonly returnsValue: boolean;
}

export const readCatalogue = (database: Database): Promise<Catalogue> =>
  database.asService(async (sql) => {
    const tables = await sql.query<{ name: string; columns: [string, string][]; key: string[] }>(tablesQuery);
    const functions = await sql.query<{ name: string; parameters: [string, string][]; returnsValue: boolean }>(
      functionsQuery,
    );
    return {
      tables: new Map(
        tables.rows.map(({ name, columns, key }) => [name, { name, columns: new Map(columns), primaryKey: key }]),
      ),
      functions: new Map(
        functions.rows.map(({ name, parameters, returnsValue }) => [
          name,
          { parameters: new Map(parameters), returnsValue },
        ]),
      ),
    };
  });

const tablesQuery = `
  select relation.relname as name,
    (
      select json_agg(json_build_array(attname, format_type(atttypid, atttypmod)) order by attnum)
      from pg_attribute where attrelid = relation.oid and attnum > 0 and not attisdropped
    ) as columns,
    (
      select coalesce(json_agg(attname), '[]')
      from pg_index join pg_attribute on attrelid = indrelid and attnum = any (indkey)
      where indrelid = relation.oid and indisprimary
    ) as key
  from pg_class as relation
  where relnamespace = 'public'::regnamespace and relkind in ('r', 'v')`;

const functionsQuery = `
  select proname as name, prorettype <> 'void'::regtype as "returnsValue",
    (
      select coalesce(json_agg(json_build_array(parameter, format_type(type, null)) order by position), '[]')
      from unnest(proargnames, proargtypes::oid[]) with ordinality as given (parameter, type, position)
    ) as parameters
  from pg_proc
  where pronamespace = 'public'::regnamespace and prokind = 'f' and prorettype <> 'trigger'::regtype`;

export const quoteName = (name: string): string => `"${name.replaceAll('"', '""')}"`;
