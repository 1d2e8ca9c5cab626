/*
 * Tests the REST interface from outside, through the client library and through plain requests,
 * against one server that all tests share. Ada and Bob are two callers with rows of their own.
 * Rows stay from one test to the next: the test of the row limit counts the 1,103 nodes that the
 * paging test inserted for Ada, so the order of the tests matters and a test that adds nodes for
 * her has to remove them.
 */
import { afterAll, beforeAll, expect, test } from "vitest";
import { type RestServer, serveRest } from "../testing/rest-server.ts";

let server: RestServer;
beforeAll(async () => {
  server = await serveRest();
});
afterAll(() => server.close());

/**
 * Leaves out `user_id` and the nullable JSON columns, so that the tests also see what the database
 * fills in.
 */
const card = (id: string, fields: object = {}) => ({
  id,
  canvas_id: "c",
  parent_id: null,
  user_message: "",
  assistant_message: "",
  model: "m",
  provider_id: "p",
  status: "done",
  created_at: 1,
  updated_at: 1,
  ...fields,
});

/**
 * Backslashes are doubled first; the other way round, those put before quotes would be doubled as
 * well. The id a"b becomes "a\"b", and a\b becomes "a\\b".
 */
const quoted = (text: string): string => `"${text.replaceAll("\\", "\\\\").replaceAll('"', '\\"')}"`;

test("paging by time and id finds every row once, in the order of the bytes, whatever the ids hold", async () => {
  const { client } = server.ada;
  // These hold the signs that part filters, quote strings or match patterns, and letters whose
  // place differs between byte order and a language's order.
  const strange = [
    'a"b',
    "a\\b",
    "a,b",
    "a)b(",
    "a.eq.b",
    "B",
    "b",
    "é",
    "卡",
    "😀",
    " ",
    "'; drop table nodes; --",
    "%_*",
  ];
  const ids = [...strange, ...Array.from({ length: 1_090 }, (_, index) => `id-${index}`)];
  // One time for all rows leaves the order to the id alone, so each page has to go on within equal
  // times.
  expect((await client.from("nodes").insert(ids.map((id) => card(id, { updated_at: 1_700_000_000_000 })))).status).toBe(
    201,
  );

  const found: string[] = [];
  const sizes: number[] = [];
  // Each round asks for what follows the last pair of time and id, with no offset. The id stands
  // inside a group here and must be quoted, or a comma or bracket in it would end the value early.
  // A page with fewer than 500 rows is the last.
  for (;;) {
    const last = found.at(-1);
    const query = client.from("nodes").select("id,updated_at,status");
    if (last !== undefined) {
      const time = 1_700_000_000_000;
      query.or(`updated_at.gt.${time},and(updated_at.eq.${time},id.gt.${quoted(last)})`);
    }
    const { data, error } = await query.order("updated_at").order("id").limit(500);
    expect(error).toBeNull();
    sizes.push(data?.length ?? 0);
    found.push(...(data ?? []).map((row) => row.id));
    if ((data?.length ?? 0) < 500) break;
  }
  expect(sizes).toEqual([500, 500, 103]);
  // Bytes put "B" (0x42) before "a" (0x61), and "é" (0xC3) behind every ASCII id. An order by
  // language would place both elsewhere.
  expect(found).toEqual(ids.toSorted((a, b) => Buffer.compare(Buffer.from(a), Buffer.from(b))));

  const chunk = await client
    .from("nodes")
    .select("*")
    .filter("id", "in", `(${strange.map(quoted).join(",")})`)
    .limit(100);
  // The request names no order, so both sides are sorted before they are compared.
  expect(chunk.data?.map((row) => row.id).toSorted()).toEqual(strange.toSorted());
  // The database has set the owner to the caller, and columns that were never sent come as null
  // rather than being left out.
  expect(chunk.data?.[0]).toEqual({
    ...card(chunk.data?.[0]?.id, { updated_at: 1_700_000_000_000 }),
    user_id: server.ada.id,
    error: null,
    usage_json: null,
    position_json: null,
    size_json: null,
    attachments_json: null,
    sources_json: null,
  });
  // Outside a group the value is all the text after "eq.", so these ids go unquoted.
  for (const id of strange) {
    expect((await client.from("nodes").select("id").eq("id", id)).data, id).toEqual([{ id }]);
  }
});

test("a conditional write tells who lost, and a second insert is a conflict", async () => {
  const { client } = server.ada;
  // The ids that come back tell the outcome: one row means that the write was made, an empty list
  // that the stored row did not meet the condition.
  const push = (row: ReturnType<typeof card>, condition: string) =>
    client.from("nodes").update(row).eq("id", "pushed").or(condition).select("id");
  expect((await client.from("nodes").insert(card("pushed", { status: "streaming", updated_at: 50 }))).status).toBe(201);
  const again = await client.from("nodes").insert(card("pushed"));
  expect([again.status, again.error?.code]).toEqual([409, "23505"]);

  const older = card("pushed", { updated_at: 40, assistant_message: "finished" });
  // The stored time is 50, and 50 < 40 is false. The next push gets through by its second
  // condition, since the status is still "streaming". It stores time 40 and status "done", so the
  // same push fails on both conditions afterwards.
  expect((await push(older, "updated_at.lt.40")).data).toEqual([]);
  expect((await push(older, "updated_at.lt.40,status.eq.streaming")).data).toEqual([{ id: "pushed" }]);
  expect((await push(older, "updated_at.lt.40,status.eq.streaming")).data).toEqual([]);
  const stored = await client.from("nodes").select("assistant_message,updated_at").eq("id", "pushed").single();
  expect(stored.data).toEqual({ assistant_message: "finished", updated_at: 40 });

  // Deleting nothing is no error: 40 <= 39 is false and the row stays, yet the status is 204. Only
  // the check that follows shows the difference.
  expect((await client.from("nodes").delete().eq("id", "pushed").lte("updated_at", 39)).status).toBe(204);
  expect((await client.from("nodes").select("id").eq("id", "pushed")).data).toHaveLength(1);
  await client.from("nodes").delete().eq("id", "pushed").lte("updated_at", 40);
  expect((await client.from("nodes").select("id").eq("id", "pushed")).data).toEqual([]);
});

test("a push registration is written over the earlier one, and tells when its token was refused", async () => {
  const { id, client } = server.ada;
  const device = (fields: object = {}) => ({
    token: "t",
    user_id: id,
    platform: "ios",
    apns_environment: "production",
    sound: true,
    language: "en",
    desktop_notifications: true,
    desktop_chat_notifications: true,
    desktop_codex_notifications: false,
    updated_at: new Date().toISOString(),
    ...fields,
  });
  // The conflict is on token and user together, so a second registration of the same pair updates
  // the row that is there.
  const register = (row: object, columns: string) =>
    client.from("push_devices").upsert(row, { onConflict: "token,user_id" }).select(columns).single();
  expect((await register(device(), "invalidated_at")).data).toEqual({ invalidated_at: null });
  await server.database.asService((sql) => sql.query("update public.push_devices set invalidated_at = '2026-01-02'"));
  // The upsert sets just the columns that the body names. The mark set by the service stays, while
  // `sound` changes.
  expect((await register(device({ sound: false }), "invalidated_at")).data).toEqual({
    invalidated_at: "2026-01-02T00:00:00+00:00",
  });
  expect((await client.from("push_devices").select("sound")).data).toEqual([{ sound: false }]);

  const older = await register(device(), "refused_at");
  expect(older.error).toMatchObject({ code: "42703", message: "column push_devices.refused_at does not exist" });
  // Naming the column is enough for a refusal, even with null as its value: the caller may not
  // write it.
  const forged = await register(device({ invalidated_at: null }), "token");
  expect([forged.status, forged.error?.code]).toEqual([403, "42501"]);
});

test("one object is asked for and the rows are none or many: nothing is answered and nothing written", async () => {
  const { client } = server.ada;
  const none = await client.from("memories").select("*").eq("id", "missing").single();
  expect([none.status, none.error?.code]).toEqual([406, "PGRST116"]);
  // Two rows meet the update's condition where one object was asked for. The error comes after the
  // statement has run, so the old values prove that the write was undone.
  const settings = ["one", "two"].map((key) => ({ key, value: "1", updated_at: 0 }));
  await client.from("settings").insert(settings);
  const both = await client.from("settings").update({ value: "2" }).gte("updated_at", 0).select("key").single();
  expect(both.status).toBe(406);
  expect((await client.from("settings").select("value")).data).toEqual([{ value: "1" }, { value: "1" }]);
});

// In the long "or" case, a matches by its id. b and c have times of at least 2, but the inner
// "not.or" drops b, which leaves a and c. In the last case the order is c, b, a; offset 1 skips c.
// Quotes after a lone "eq." belong to the value, so that case finds nothing.
test.each([
  ["id=neq.a&updated_at=lte.2", ["b"]],
  ["id=in.()", []],
  ["id=not.in.(a,b)", ["c"]],
  ["parent_id=is.null", ["a"]],
  ["parent_id=not.is.null", ["b", "c"]],
  ['id=eq."a"', []],
  ['or=(id.eq."a",and(updated_at.gte.2,not.or(id.eq.b,id.eq.d)))', ["a", "c"]],
  ["not.and=(id.eq.a,updated_at.eq.1)", ["b", "c"]],
  ["or=(id.in.(a,c),id.eq.b)&order=updated_at.desc&limit=2&offset=1", ["b", "a"]],
])("rows by %s", async (query, ids) => {
  const rows = [card("a"), card("b", { parent_id: "a", updated_at: 2 }), card("c", { parent_id: "b", updated_at: 3 })];
  // Upserting lets each case write the same three rows again without a conflict.
  await server.bob.client.from("nodes").upsert(rows);
  const response = await fetch(`${server.url}/nodes?select=id&${query}`, {
    headers: { authorization: `Bearer ${server.bob.id}` },
  });
  expect(await response.json()).toEqual(ids.map((id) => ({ id })));
});

test("a hosted project's limit of rows holds, and the true number comes when asked for", async () => {
  const { client } = server.ada;
  const { data, count } = await client.from("nodes").select("id", { count: "exact" });
  // The list stops at the limit, but the count covers the 13 strange ids and the 1,090 plain ones.
  expect([data?.length, count]).toEqual([1_000, 1_103]);
  // Behind "z" in byte order come just the three ids that begin outside ASCII.
  expect((await client.from("nodes").select("id", { count: "exact", head: true }).gt("id", "z")).count).toBe(3);
});

test.each([
  ["GET /nodes?id=like.a", 400, "PGRST100"],
  ["GET /nodes?id=a", 400, "PGRST100"],
  ["GET /nodes?or=(id.eq.a", 400, "PGRST100"],
  ["GET /nodes?or=(id.eq.a))", 400, "PGRST100"],
  ["GET /nodes?id=in.a", 400, "PGRST100"],
  ["GET /nodes?limit=-1", 400, "PGRST100"],
  ["GET /nodes?order=id%20desc;--", 400, "42703"],
  ["GET /nodes?nothing=eq.1", 400, "42703"],
  ["GET /nodes?select=id,nothing", 400, "42703"],
  ["GET /nodes?or=(nothing.eq.1)", 400, "42703"],
  ["GET /nodes?updated_at=lt.soon", 400, "22P02"],
  ["GET /nodes?id=eq.%00", 400, "22021"],
  ["GET /users", 404, "PGRST205"],
  ["GET /auth.users", 404, "PGRST205"],
  ["GET /%E0%A4%A", 404, "PGRST205"],
  ["GET /rpc/sync_revisions", 405, "PGRST117"],
  ["POST /nodes {", 400, "PGRST102"],
  ["POST /nodes [1]", 400, "PGRST102"],
  ["PATCH /nodes?id=eq.a {}", 400, "PGRST102"],
  ['PATCH /nodes {"status":"done"}', 400, "21000"],
  ["DELETE /nodes", 400, "21000"],
  ['POST /nodes [{"id":"a"},{"title":"b"}]', 400, "PGRST102"],
  ['POST /nodes {"nothing":1}', 400, "PGRST204"],
  ['POST /nodes {"id":"a"}', 400, "23502"],
  ['POST /nodes {"id":"\\u0000"}', 400, "22P05"],
  ["POST /rpc/nothing {}", 404, "PGRST202"],
  ['POST /rpc/sync_revisions {"more":1}', 404, "PGRST202"],
  ['POST /rpc/remote_agent_claim {"device":"x"}', 404, "PGRST202"],
])("%s is refused with %i %s", async (asked, status, code) => {
  // Method, path and body are parted by spaces, so no case may have a space within its body; in a
  // path it is written %20. Without a third part no body is sent.
  const [method, path, body] = asked.split(" ");
  const headers = { authorization: `Bearer ${server.ada.id}`, "content-type": "application/json" };
  const response = await fetch(server.url + path, { method, headers, body });
  const error: unknown = await response.json();
  expect([response.status, error]).toEqual([status, expect.objectContaining({ code, message: expect.any(String) })]);
  // Comparing lists checks the order of the fields too.
  expect(Object.keys(error ?? {})).toEqual(["code", "details", "hint", "message"]);
});

test("what stands too deep inside itself is refused, and everybody else is still answered", async () => {
  const deep = (open: string, levels: number, inner = "", close = "") =>
    open.repeat(levels) + inner + close.repeat(levels);
  // The first body names "id" twice: parsing keeps the harmless second one, so only a look at the
  // text finds the depth. The others put the depth into an argument, a filter's value and nested
  // groups.
  const asked: readonly (readonly [path: string, body?: string])[] = [
    ["/nodes", `{"id":${deep("[", 20_000, "", "]")},"id":"a"}`],
    ["/rpc/remote_agent_enqueue", `{"command":${deep('{"a":', 20_000, "1", "}")}}`],
    [`/remote_agent_commands?payload=eq.${deep("[", 12_000)}`],
    [`/nodes?or=(${deep("and(", 3_000, "id.eq.a", ")")})`],
  ];
  const headers = { authorization: `Bearer ${server.bob.id}` };
  for (const [path, body] of asked) {
    const response = await fetch(server.url + path, { method: body ? "POST" : "GET", headers, body: body ?? null });
    expect(await response.json(), path.slice(0, 40)).toMatchObject({ code: expect.any(String) });
    // Another caller asks after each refusal, which shows that the shared database still works.
    expect((await server.ada.client.from("memories").select("id")).data).toEqual([]);
  }
});
