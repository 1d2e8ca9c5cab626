/*
 * Builds the SQL statement that calls one database function for a request to "/rpc/<name>". The
 * names of the body's fields must match the parameters that the catalogue knows, and the body's
 * text then goes to the database as the single value.
 */
import { type Catalogue, quoteName } from "./catalogue.ts";
import { parseArguments } from "./request-bodies.ts";
import { RestError } from "./rest-errors.ts";
import type { Statement } from "./row-statements.ts";

/** Calls the function with the body's fields as named arguments. Its result comes as JSON text in `body`, "" for none. */
export const functionCall = (catalogue: Catalogue, name: string, text: string): Statement => {
  const given = parseArguments(text);
  const found = catalogue.functions.get(name);
  // Field names are distinct, so equal numbers and known names mean the same set: a parameter left
  // out is refused too.
  if (!found || given.length !== found.parameters.size || !given.every((key) => found.parameters.has(key))) {
    const signature = `public.${name}${given.length > 0 ? `(${given.join(", ")})` : " without parameters"}`;
    throw new RestError(404, "PGRST202", `Could not find the function ${signature} in the schema cache`);
  }
  const keys = given.map(quoteName);
  const call = `public.${quoteName(name)}(${keys.map((key) => `${key} => given.${key}`).join(", ")})`;
  const result = found.returnsValue ? `to_json(${call})` : call;
  // SQL takes no empty column list after "given", so a call without arguments needs this shorter
  // form.
  if (keys.length === 0) return { text: `select ${result}::text as body`, values: [] };
  const definitions = given.map((key) => `${quoteName(key)} ${found.parameters.get(key)}`).join(", ");
  return {
    text: `select ${result}::text as body from json_to_record($1::text::json) as given (${definitions})`,
    values: [text],
  };
};
