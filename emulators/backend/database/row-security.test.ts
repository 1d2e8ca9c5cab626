/*
 * Runs against one REST server with a real database behind it, as two accounts, a visitor and a
 * holder of an old token. Ada first fills the listed tables and the relay tables, and a snapshot
 * of her rows is taken with the service's rights. Bob then tries to read, change, remove, forge
 * and give away rows, and calls the relay functions with Ada's ids. The snapshot must be the same
 * at the end. The last test asks PostgreSQL's own catalogues, so that a new table or function is
 * covered without being listed here.
 */
import { afterAll, beforeAll, expect, test } from "vitest";
import { type Account, type RestServer, serveRest } from "../testing/rest-server.ts";

let server: RestServer;
beforeAll(async () => {
  server = await serveRest();
});
afterAll(() => server.close());

const device = "d0000000-0000-4000-8000-000000000001";
const epoch = "e0000000-0000-4000-8000-000000000001";
const commandId = "c0000000-0000-4000-8000-000000000001";
const card = { canvas_id: "c", status: "done", created_at: 1, updated_at: 1 };

/** One row of Ada's in every table that an account writes, with the column that names it. */
const rows: readonly (readonly [table: string, key: string, row: Readonly<Record<string, unknown>>])[] = [
  ["canvases", "id", { id: "a", title: "Ada's", created_at: 1, updated_at: 1 }],
  ["nodes", "id", { ...card, id: "a" }],
  [
    "providers",
    "id",
    { id: "a", type: "x", name: "x", models_json: "[]", enabled: true, created_at: 1, updated_at: 1 },
  ],
  ["provider_secrets", "provider_id", { provider_id: "a", scope: "s", api_key: "sk-ada", updated_at: 1 }],
  ["memories", "id", { id: "a", content: "x", source_canvas_id: "c", created_at: 1, updated_at: 1 }],
  ["settings", "key", { key: "a", value: "1", updated_at: 1 }],
  ["tombstones", "entity_id", { entity: "nodes", entity_id: "a", deleted_at: 1 }],
  [
    "push_devices",
    "token",
    {
      token: "a",
      platform: "ios",
      sound: true,
      language: "en",
      desktop_notifications: true,
      desktop_chat_notifications: true,
      desktop_codex_notifications: true,
    },
  ],
];

/**
 * These stand apart from the rows above because accounts fill them through functions; a direct
 * delete is refused even to the owner.
 */
const relayTables = ["remote_agent_devices", "remote_agent_commands"];

const heartbeat = ({ client }: Account) =>
  client.rpc("remote_agent_heartbeat", {
    device,
    device_name: "PC",
    session_epoch: epoch,
    accepting: true,
    view: { canvases: [] },
  });
const enqueue = ({ client }: Account) =>
  client.rpc("remote_agent_enqueue", {
    command: { id: commandId, deviceId: device, epoch, canvasId: device, nodeId: null, action: "start", text: "hi" },
  });

/** All that is stored for an account, as the backend itself sees it. */
const stored = async ({ id }: Account): Promise<unknown> => {
  // The table names come from the constants above and are written into the query, since a name
  // cannot be a parameter; the account id is bound as $1.
  const tables = [...rows.map(([table]) => table), ...relayTables];
  const query = tables.map((table) => `select '${table}', to_jsonb(t) from public.${table} as t where user_id = $1`);
  return (await server.database.asService((sql) => sql.query(query.join(" union all "), [id]))).rows;
};

test("an account reaches no row of another, whatever it asks for, and its own rows keep their ids", async () => {
  const { ada, bob } = server;
  // The rows carry no user_id, yet the snapshot finds them under Ada's id, so the database itself
  // has to fill in the owner.
  for (const [table, , row] of rows) expect((await ada.client.from(table).insert(row)).error, table).toBeNull();
  expect((await heartbeat(ada)).error).toBeNull();
  expect((await enqueue(ada)).data).toMatchObject({ state: "queued", user_id: ada.id });
  const before = await stored(ada);
  // One row for each table. Without this count an insert that stored nothing would make the final
  // comparison pass for nothing.
  expect(before).toHaveLength(rows.length + relayTables.length);

  for (const [table, key, row] of rows) {
    const asked = () => bob.client.from(table);
    // This matches any row whose key is set, Ada's included, so an empty answer comes from the row
    // rules and not from a filter that missed.
    const everything = `user_id.eq.${ada.id},${key}.eq.a,${key}.neq.a`;
    expect((await asked().select("*").or(everything)).data, table).toEqual([]);
    expect(
      (
        await asked()
          .update({ [key]: "b" })
          .or(everything)
          .select(key)
      ).data,
      table,
    ).toEqual([]);
    expect((await asked().delete().or(everything).select(key)).data, table).toEqual([]);
    const foreign = { ...row, user_id: ada.id };
    // The key is changed to "b" so that the refusal cannot be a clash with Ada's row "a": 42501 is
    // a missing right, a duplicate would be 23505.
    expect((await asked().insert({ ...foreign, [key]: "b" })).error?.code, table).toBe("42501");
    if (table !== "provider_secrets") {
      // Keys are unique within an account, so the target starts with user_id: "user_id,id" for
      // nodes, but three columns for tombstones.
      const conflict = table === "tombstones" ? "user_id,entity,entity_id" : `user_id,${key}`;
      expect((await asked().upsert(foreign, { onConflict: conflict })).error?.code, table).toBe("42501");
    }
    // Bob may use the same key "a" as Ada. He also needs this row of his own for the next step.
    expect((await asked().insert(row)).error, table).toBeNull();
    // Bob can see and change this row, so what gets refused here is the new owner and not the
    // access to the row.
    const given = await asked().update({ user_id: ada.id }).eq(key, "a").select(key);
    expect([given.status, given.error?.code], table).toEqual([403, "42501"]);
  }
  for (const table of relayTables) {
    expect((await bob.client.from(table).select("*")).data, table).toEqual([]);
    for (const { client } of [ada, bob]) {
      // An error, not an empty result: the right to delete is missing altogether, for Ada on her
      // own rows as well as for Bob.
      expect((await client.from(table).delete().eq("user_id", ada.id)).error?.code, table).toBe("42501");
    }
  }

  const both = { command_id: commandId, session_epoch: epoch };
  // Ada's command is queued for just this device and epoch, and still Bob's claim finds nothing.
  expect((await bob.client.rpc("remote_agent_claim", { device, session_epoch: epoch })).data).toBeNull();
  // The answer is not looked at; the snapshot at the end shows whether this touched Ada's command.
  await bob.client.rpc("remote_agent_finish", { ...both, outcome: { nodeId: "b" }, failure: null });
  // Bob withdraws an id that he has not enqueued yet, and gets a row of his own. The withdrawal is
  // remembered: his enqueue below comes back as "cancelled" and not "queued".
  expect((await bob.client.rpc("remote_agent_withdraw", both)).data).toMatchObject({ user_id: bob.id });
  expect((await heartbeat(bob)).error).toBeNull();
  expect((await enqueue(bob)).data).toMatchObject({ user_id: bob.id, state: "cancelled" });
  const incident = { p_device: device, p_platform: "ios", p_version: "1", p_report: { code: "stalled" } };
  // P0001 is the code of an exception raised by a database function, so here the function itself
  // compares the owner with the caller.
  expect((await bob.client.rpc("report_sync_incident", { ...incident, p_owner: ada.id })).error?.code).toBe("P0001");
  expect((await bob.client.rpc("report_sync_incident", { ...incident, p_owner: bob.id })).error).toBeNull();

  expect(await stored(ada)).toEqual(before);
});

test("without a session nothing opens, and an old token is told so", async () => {
  for (const table of [...rows.map(([name]) => name), ...relayTables]) {
    const { status, error } = await server.visitor.from(table).select("*");
    // The same 42501 comes with status 401 for a caller without a session, but with 403 for one
    // who is signed in, as above.
    expect([status, error?.code], table).toEqual([401, "42501"]);
  }
  const called = await server.visitor.rpc("sync_revisions");
  expect([called.status, called.error?.code]).toEqual([401, "42501"]);
  const old = await server.stranger.from("nodes").select("*");
  expect([old.status, old.error?.message]).toEqual([401, "JWT expired"]);
});

test("no table lacks its row rules, and nobody may do more than the clients need", async () => {
  const ask = async (text: string) =>
    (await server.database.asService((sql) => sql.query<{ name: string }>(text))).rows;
  // The queries in this test list offenders, so an empty result is the good one.
  const open = await ask(`
    select relname as name from pg_class
    where relnamespace in ('public'::regnamespace, 'private'::regnamespace) and relkind = 'r' and not relrowsecurity`);
  expect(open).toEqual([]);

  // Grantee 0 stands for PUBLIC. As "and" binds before "or", grants to PUBLIC and anon count on
  // any relation, those to authenticated on sequences alone.
  const granted = await ask(`
    select grantee::regrole || ' ' || relation.oid::regclass as name from pg_class as relation, aclexplode(relacl)
    where relnamespace in ('public'::regnamespace, 'private'::regnamespace)
      and (grantee in (0, 'anon'::regrole) or relkind = 'S' and grantee = 'authenticated'::regrole)`);
  expect(granted).toEqual([]);
  const inner = await server.ada.client.schema("private").from("provider_secrets").select("*");
  expect([inner.status, inner.error?.code]).toEqual([406, "PGRST106"]);

  // The check includes rights that come through PUBLIC, which PostgreSQL grants on new functions
  // by default. A function whose grant was not revoked would show up for both roles.
  const callable = await ask(`
    select role || ' ' || oid::regproc as name from pg_proc, unnest(array['anon', 'authenticated']) as role
    where pronamespace in ('public'::regnamespace, 'private'::regnamespace) and has_function_privilege(role, oid, 'execute')
    order by name`);
  // The order is that of the query, so a new function goes to its place in the alphabet. Names in
  // public appear without their schema.
  expect(callable.map(({ name }) => name)).toEqual([
    "authenticated private.open_api_key",
    "authenticated private.seal_api_key",
    ...["remote_agent_claim", "remote_agent_claim_cancel", "remote_agent_enqueue", "remote_agent_finish"].map(asUser),
    ...["remote_agent_heartbeat", "remote_agent_withdraw", "report_sync_incident", "sync_revisions"].map(asUser),
  ]);

  // These functions run with their owner's rights, so an open search_path would let the caller
  // decide which objects their names mean. A function without settings has a null proconfig, which
  // coalesce turns into a hit.
  const loose = await ask(`
    select oid::regproc::text as name from pg_proc
    where pronamespace in ('public'::regnamespace, 'private'::regnamespace) and prosecdef
      and not coalesce('search_path=""' = any (proconfig), false)`);
  expect(loose).toEqual([]);
});

const asUser = (name: string): string => `authenticated ${name}`;
