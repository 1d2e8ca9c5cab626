import { type PGlite, parse, protocol, type Results } from "@electric-sql/pglite";

export type RunStatement = <Row>(text: string, values: readonly unknown[]) => Promise<readonly Row[]>;

/** Runs statements as a hosted project's REST interface does: the database reads and plans each text once, not at each run. */
export const prepareStatements = (postgres: PGlite): RunStatement => {
  const known = new Map<string, Prepared>();
  let named = 0;

  const send = (...messages: readonly Uint8Array[]) =>
    postgres.runExclusive(
      async () => (await postgres.execProtocol(Buffer.concat(messages), { syncToFs: false })).messages,
    );

  const prepare = async (text: string): Promise<Prepared> => {
    if (known.size === mostKnown) {
      known.clear();
      await send(serialize.query("deallocate all"));
    }
    named += 1;
    const name = `statement ${named}`;
    const described = await send(
      serialize.parse({ name, text }),
      serialize.describe({ type: "S", name }),
      serialize.sync(),
    );
    const prepared = { name, types: parse.parseDescribeStatementResults(described) };
    known.set(text, prepared);
    return prepared;
  };

  return async <Row>(text: string, values: readonly unknown[]) => {
    const { name, types } = known.get(text) ?? (await prepare(text));
    const written = values.map((value, index) =>
      value === null || value === undefined ? null : (postgres.serializers[types[index] ?? 0] ?? String)(value),
    );
    const response = await send(
      serialize.bind({ statement: name, values: written }),
      serialize.describe({ type: "P" }),
      serialize.execute(),
      serialize.sync(),
    );
    const [result] = parse.parseResults(response, postgres.parsers) as Results<Row>[];
    return result?.rows ?? [];
  };
};

interface Prepared {
  readonly name: string;
  /** The type of each parameter, by PostgreSQL's number for it. */
  readonly types: readonly number[];
}

/** Clients make up new texts all the time, and each takes memory as long as it is known. */
const mostKnown = 500;

const { serialize } = protocol;
