/*
 * Inserts 10,000 rows through the client, then prints the mean milliseconds per request for two
 * ways of paging through them and for a conditional write. Each comparison takes the same work
 * twice, through the client and as SQL, and each function answers its number of requests, by which
 * the time is divided. The rows must be in first, as paging throws on a wrong total.
 */
import { type RestServer, serveRest } from "#emulators/backend/testing/rest-server.ts";

/**
 * What the emulated backend adds to its database: each request beside the same work as bare SQL and an HTTP exchange that
 * does none.
 */

const cards = 10_000;
const pageSize = 500;
const writes = 1_000;
const time = 1_700_000_000_000;

/**
 * Ten neighbouring cards share one updated_at: cards 490 to 499 all get time + 49. The padded ids
 * sort as text in the order of their index, so both fields together give one fixed order.
 */
const card = (index: number) => ({
  id: `card-${String(index).padStart(5, "0")}`,
  canvas_id: `canvas-${index % 50}`,
  user_message: "What does this mean? ".repeat(10),
  assistant_message: "An answer of an ordinary length. ".repeat(60),
  status: "done",
  created_at: time,
  updated_at: time + Math.floor(index / 10),
});

type Version = Pick<ReturnType<typeof card>, "id" | "updated_at">;

const pull = async (page: (last: Version | undefined) => Promise<readonly Version[]>): Promise<number> => {
  let requests = 0;
  let found = 0;
  let last: Version | undefined;
  for (;;) {
    const rows = await page(last);
    requests += 1;
    found += rows.length;
    last = rows.at(-1);
    // As 10,000 is a multiple of 500, the end shows only in an empty page after 20 full ones,
    // which makes 21 requests.
    if (rows.length < pageSize) break;
  }
  if (found !== cards) throw new Error(`Pulled ${found} cards`);
  return requests;
};

const measure = async (work: () => Promise<number>): Promise<number> => {
  const start = performance.now();
  const requests = await work();
  return (performance.now() - start) / requests;
};

const run = async ({ ada, database }: RestServer): Promise<void> => {
  for (let start = 0; start < cards; start += 1_000) {
    const { error } = await ada.client
      .from("nodes")
      .insert(Array.from({ length: 1_000 }, (_, index) => card(start + index)));
    if (error) throw new Error(error.message);
  }
  // A hosted project has long counted its rows by the time somebody pulls so many.
  await database.asService((sql) => sql.query("analyze public.nodes"));
  const bare = <Row>(text: string, values: readonly unknown[]) =>
    database.asService(async (sql) => (await sql.query<Row>(text, values)).rows);

  const exchange = async () => {
    for (let index = 0; index < writes; index += 1) await ada.client.from("no_such_table").update(card(index));
    return writes;
  };
  const compare = async (name: string, emulator: () => Promise<number>, work: () => Promise<number>) => {
    for (const warmUp of [exchange, emulator, work]) await warmUp();
    // These run one after another; 3 ms asked against 1 ms of SQL and 1 ms of exchange gives a
    // ratio of 1.50.
    const [asked, sql, http] = [await measure(emulator), await measure(work), await measure(exchange)];
    const parts = `bare SQL ${sql.toFixed(2)} ms and an empty exchange ${http.toFixed(2)} ms`;
    console.log(`${name}: ${asked.toFixed(2)} ms, ${parts}, ratio ${(asked / (sql + http)).toFixed(2)}`);
  };

  for (const columns of ["id,updated_at,status", "*"]) {
    await compare(
      `a page of ${pageSize} cards, ${columns}`,
      () =>
        pull(async (last) => {
          const query = ada.client.from("nodes").select(columns);
          // The return value is dropped, so the builder has to take the filter in place. Otherwise
          // every page would be the first and pull would never end.
          if (last)
            query.or(`updated_at.gt.${last.updated_at},and(updated_at.eq.${last.updated_at},id.gt."${last.id}")`);
          const { data } = await query
            .order("updated_at")
            .order("id")
            .limit(pageSize)
            .overrideTypes<Version[], { merge: false }>();
          // An answer without data counts as an empty page and ends the pull, which then throws if
          // cards are still missing.
          return data ?? [];
        }),
      () =>
        pull((last) =>
          bare<Version>(
            `select ${columns} from public.nodes
             where user_id = $1 and (updated_at > $2 or (updated_at = $2 and id > $3))
             order by updated_at, id limit ${pageSize}`,
            [ada.id, last?.updated_at ?? 0, last?.id ?? ""],
          ),
        ),
    );
  }

  // Starts above the newest stored updated_at, time + 999, and grows before each write on both
  // sides, warm-ups included, so the condition holds.
  let now = time + cards;
  await compare(
    "a conditional write",
    async () => {
      for (let index = 0; index < writes; index += 1) {
        const row = { ...card(index), updated_at: ++now };
        const { data } = await ada.client.from("nodes").update(row).eq("id", row.id).lt("updated_at", now).select("id");
        if (data?.length !== 1) throw new Error("The write was lost");
      }
      return writes;
    },
    async () => {
      for (let index = 0; index < writes; index += 1) {
        // The spread leaves updated_at in its last place, so the values fill $2 to $8 in the order
        // of card's fields.
        const row = { ...card(index), updated_at: ++now };
        await bare(
          `update public.nodes set canvas_id = $3, user_message = $4, assistant_message = $5, status = $6,
             created_at = $7, updated_at = $8
           where user_id = $1 and id = $2 and updated_at < $8 returning id`,
          [ada.id, ...Object.values(row)],
        );
      }
      return writes;
    },
  );
};

const server = await serveRest();
await run(server);
await server.close();
