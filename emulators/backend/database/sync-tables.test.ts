/*
 * Checks what clients rely on to sync: a revision for each table and account that moves with
 * writes, and provider keys that are stored sealed but read back in plain text. The tests share
 * one server and run in order. Ada's revisions must still be zero in the first, and Bob is removed
 * in the last.
 */
import { afterAll, beforeAll, expect, test } from "vitest";
import { type Account, type RestServer, serveRest } from "../testing/rest-server.ts";

let server: RestServer;
beforeAll(async () => {
  server = await serveRest();
});
afterAll(() => server.close());

const revisions = async ({ client }: Account) => (await client.rpc("sync_revisions")).data;
const none = {
  canvases: "0",
  nodes: "0",
  providers: "0",
  provider_secrets: "0",
  memories: "0",
  settings: "0",
  tombstones: "0",
};

const setting = (key: string, updated_at = 1) => ({ key, value: "1", updated_at });
const provider = { id: "p", type: "x", name: "x", models_json: "[]", enabled: true, created_at: 1, updated_at: 1 };
const secret = { provider_id: "p", scope: "s", api_key: "sk-first", updated_at: 1 };

test("every write moves the revision of its table for its account alone", async () => {
  const { ada, bob } = server;
  expect(await revisions(ada)).toEqual(none);
  const settings = () => ada.client.from("settings");
  // Starts with the revision before any write. Six writes must each add a value not seen before,
  // which makes seven, so a revision that stood still or returned to an old value would fail.
  const seen = new Set(["0"]);
  const writes = [
    () => settings().insert(Array.from({ length: 600 }, (_, index) => setting(`s${index}`))),
    () => settings().insert(setting("one")),
    () => settings().update({ value: "2" }).eq("key", "one"),
    () => settings().delete().eq("key", "one"),
    () => settings().delete().neq("key", ""),
    () => settings().insert(setting("one")),
  ];
  for (const write of writes) {
    expect((await write()).error).toBeNull();
    seen.add((await revisions(ada)).settings);
  }
  expect(seen.size).toBe(writes.length + 1);
  expect(await revisions(ada)).toEqual({ ...none, settings: expect.any(String) });
  expect(await revisions(bob)).toEqual(none);
});

test("a provider's key is readable for its owner, sealed in the table, and gone with its provider", async () => {
  const { client } = server.ada;
  const secrets = () => client.from("provider_secrets");
  const before = await revisions(server.ada);
  // The key is stored before its provider exists, so the two may arrive in either order.
  expect((await secrets().insert(secret)).status).toBe(201);
  expect((await secrets().insert(secret)).error?.code).toBe("23505");
  expect((await client.from("providers").insert(provider)).error).toBeNull();
  // Writes only over an older row. The stored time is 1, so renew(1) matches nothing and renew(2)
  // replaces the key.
  const renew = (time: number) =>
    secrets()
      .update({ ...secret, api_key: "sk-second", updated_at: time })
      .eq("provider_id", "p")
      .lt("updated_at", time);
  expect((await renew(1).select("provider_id")).data).toEqual([]);
  expect((await renew(2).select("provider_id")).data).toEqual([{ provider_id: "p" }]);
  await secrets().insert({ ...secret, provider_id: "keyless", api_key: null });
  const pulled = await secrets().select("*").order("updated_at").order("provider_id").limit(500);
  // Sorted by time first, so "keyless" with 1 comes before "p" with 2.
  expect(pulled.data).toEqual([
    { user_id: server.ada.id, provider_id: "keyless", scope: "s", api_key: null, updated_at: 1 },
    { user_id: server.ada.id, provider_id: "p", scope: "s", api_key: "sk-second", updated_at: 2 },
  ]);

  // Reads the table behind the one that clients see. Two rows exist, but "keyless" holds null,
  // which leaves one.
  const { rows } = await server.database.asService((sql) =>
    sql.query<{ api_key: Uint8Array }>("select api_key from private.provider_secrets where api_key is not null"),
  );
  expect(rows).toHaveLength(1);
  // Latin-1 turns each byte into one character, so a key stored in plain text would show up here.
  expect(Buffer.from(rows[0]?.api_key ?? []).toString("latin1")).not.toContain("second");
  // 2 ** 53 is the first whole number past JavaScript's safe integers; a check constraint (23514)
  // refuses it.
  expect((await secrets().insert({ ...secret, provider_id: "far", updated_at: 2 ** 53 })).error?.code).toBe("23514");

  const between = await revisions(server.ada);
  expect(between.provider_secrets).not.toBe(before.provider_secrets);
  // Removing the provider takes its key along and moves the revision of provider_secrets too, so
  // that other clients notice. "keyless" has no provider and stays.
  await client.from("providers").delete().eq("id", "p");
  expect((await secrets().select("provider_id")).data).toEqual([{ provider_id: "keyless" }]);
  expect((await revisions(server.ada)).provider_secrets).not.toBe(between.provider_secrets);
});

test("an account takes everything with it when it is removed", async () => {
  const { id, client } = server.bob;
  await client.from("providers").insert(provider);
  await client.from("provider_secrets").insert(secret);
  const { rows } = await server.database.asService(async (sql) => {
    await sql.query("delete from auth.users where id = $1", [id]);
    return sql.query("select from private.provider_secrets where user_id = $1", [id]);
  });
  expect(rows).toEqual([]);
  // The revisions go with the account, so they read as zero again.
  expect(await revisions(server.bob)).toEqual(none);
});
