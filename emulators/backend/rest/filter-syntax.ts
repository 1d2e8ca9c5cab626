import { unreadable } from "./rest-errors.ts";

/** A condition on rows as a request's query names it. Columns are not checked yet. */
export type Filter =
  | { readonly column: string; readonly operator: Operator; readonly value: string; readonly negated: boolean }
  | { readonly column: string; readonly operator: "in"; readonly values: readonly string[]; readonly negated: boolean }
  | { readonly join: "and" | "or"; readonly filters: readonly Filter[]; readonly negated: boolean };

export type Operator = (typeof operators)[number];

const operators = ["eq", "neq", "gt", "gte", "lt", "lte", "is"] as const;

/** Reads one parameter of a query: "id=eq.a", "id=in.(a,b)", "or=(id.eq.a,and(…))". */
export const parseFilter = (name: string, text: string): Filter => {
  const [, not, join] = /^(not\.)?(and|or)$/.exec(name) ?? [];
  if (join === "and" || join === "or") {
    const reader = new FilterReader(text, "logic tree");
    const filter = { join, filters: reader.list(() => reader.filter()), negated: not !== undefined };
    reader.end();
    return filter;
  }
  const reader = new FilterReader(text, "filter");
  const filter = reader.test(name, false);
  reader.end();
  return filter;
};

/** Reads names parted by commas, each with or without quotes. */
export const listedNames = (text: string): readonly string[] =>
  text.split(",").map((name) => name.trim().replace(/^"(.*)"$/s, "$1"));

/** Walks through a filter's text; each method takes what it names, or fails. */
class FilterReader {
  readonly #text: string;
  readonly #what: string;
  #at = 0;

  constructor(text: string, what: string) {
    this.#text = text;
    this.#what = what;
  }

  /** Groups stand inside each other for so many levels at most: each takes a piece of the stack, here and in the database. */
  filter(levels = 100): Filter {
    const group = levels > 0 && this.#take(/(not\.)?(and|or)(?=\()/y);
    if (group) {
      const join = group[2] === "or" ? "or" : "and";
      return { join, filters: this.list(() => this.filter(levels - 1)), negated: group[1] !== undefined };
    }
    const [, column = ""] = this.#take(/"?([^".,()]+)"?\./y) ?? this.#fail();
    return this.test(column, true);
  }

  /** Inside a group a value ends at a comma or a bracket unless it is quoted; alone it is all that is left. */
  test(column: string, inGroup: boolean): Filter {
    const negated = this.#take(/not\./y) !== null;
    if (this.#take(/in\./y)) {
      const values = this.list(() => this.#value());
      return { column, operator: "in", values: values.length === 1 && values[0] === "" ? [] : values, negated };
    }
    const [, name] = this.#take(/(\w+)\./y) ?? this.#fail();
    const operator = operators.find((known) => known === name) ?? this.#fail();
    return { column, operator, value: inGroup ? this.#value() : (this.#take(/.*/sy)?.[0] ?? ""), negated };
  }

  list<Item>(item: () => Item): readonly Item[] {
    if (!this.#take(/\s*\(\s*/y)) this.#fail();
    const items = [item()];
    while (this.#take(/\s*,\s*/y)) items.push(item());
    if (!this.#take(/\s*\)\s*/y)) this.#fail();
    return items;
  }

  end(): void {
    if (this.#at < this.#text.length) this.#fail();
  }

  #value(): string {
    const quoted = this.#take(/"((?:[^"\\]|\\.)*)"(?=\s*[,)])/sy);
    if (quoted) return (quoted[1] ?? "").replace(/\\(.)/gs, "$1");
    return this.#take(/[^,)]*/y)?.[0] ?? "";
  }

  #take(pattern: RegExp): RegExpExecArray | null {
    pattern.lastIndex = this.#at;
    const match = pattern.exec(this.#text);
    if (match) this.#at = pattern.lastIndex;
    return match;
  }

  #fail(): never {
    throw unreadable(this.#what, this.#text, this.#at);
  }
}
