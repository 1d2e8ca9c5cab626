import { expect, test } from "vitest";
import { createBackendClient } from "./backend-client.ts";

const clientOver = (send: typeof fetch, token: string | null = "token") =>
  createBackendClient({ url: "https://backend.test/", apiKey: "key", accessToken: async () => token, fetch: send });

test("a request that gets no answer is sent once and tells no stack trace", async () => {
  let requests = 0;
  const client = clientOver(async () => {
    requests += 1;
    throw new TypeError("Failed to fetch", { cause: new Error("The connection was closed") });
  });
  const expected = { status: 0, error: { message: "TypeError: Failed to fetch", details: "", hint: "" } };
  expect(await client.from("nodes").select("id").eq("id", "1").limit(1)).toMatchObject(expected);
  expect(await client.rpc("sync_revisions")).toMatchObject(expected);
  expect(requests).toBe(2);
});

test("the key goes with every request, the account's token when there is one", async () => {
  const sent: Headers[] = [];
  const record: typeof fetch = async (_, init) => {
    sent.push(new Headers(init?.headers));
    return Response.json([]);
  };
  await clientOver(record).from("nodes").delete().eq("id", "1");
  await clientOver(record).attachments.list("folder");
  await clientOver(record, null).rpc("sync_revisions");
  expect(sent.map((headers) => [headers.get("apikey"), headers.get("authorization")])).toEqual([
    ["key", "Bearer token"],
    ["key", "Bearer token"],
    ["key", null],
  ]);
});

test("an error that quotes the account's token is told without it", async () => {
  const token = "eyJhbGciOiJIUzI1NiJ9.eyJzdWIiOiJhZGEifQ.c2ln-bmVk";
  const client = clientOver(async () => Response.json({ message: `Bad header: Bearer ${token}` }, { status: 400 }));
  for (const { error } of [await client.rpc("sync_revisions"), await client.attachments.list("folder")]) {
    expect(error?.message).toBe("Bad header: Bearer [redacted]");
  }
});

test.each([
  ["half of the rows", 200, '[{"id":"a"', "Invalid answer"],
  ["a proxy's page", 521, "<!DOCTYPE html>\n<!--[if lt IE 7]> <html>", "HTTP 521"],
  ["a proxy's word", 520, `error code: 520${"x".repeat(9_000)}`, `error code: 520${"x".repeat(485)}`],
  ["an error of another form", 503, '{"error":"busy"}', "Invalid answer"],
  ["an error without a word", 500, "null", "Invalid answer"],
  ["the database's own error", 400, '{"code":"P0001","message":"Invalid command"}', "Invalid command"],
])("%s is an error that people can read", async (_, status, body, message) => {
  const client = clientOver(async () => new Response(body, { status }));
  if (status === 521) expect((await client.attachments.list("folder")).error).toMatchObject({ message, status });
  expect((await client.from("nodes").select("id")).error).toMatchObject({ message, details: "" });
});
