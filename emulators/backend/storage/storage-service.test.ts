/*
 * Drives the storage service over HTTP with the real Supabase client, against one backend and one
 * temporary folder that all tests share. Each test makes its own person and keeps objects below
 * that person's id, so tests don't meet each other's names. Some also count the files in the
 * folder, or use bare `fetch` where the client would hide the raw status.
 */
import { mkdtempSync, readdirSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { StorageClient } from "@supabase/storage-js";
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import { type EmulatedNetwork, serveNetwork } from "#emulators/network/serve-network.ts";
import { backendAnonKey, gatewayBackendUrl } from "#engine/shared/build-settings.ts";
import { createBackend, type EmulatedBackend } from "../backend-host.ts";

const folder = mkdtempSync(join(tmpdir(), "backend-"));
let backend: EmulatedBackend;
let network: EmulatedNetwork;
beforeAll(async () => {
  backend = await createBackend({ folder });
  network = await serveNetwork([backend]);
});
afterAll(async () => {
  await network.close();
  rmSync(folder, { recursive: true });
});

const { origin, pathname } = new URL(gatewayBackendUrl);
/**
 * A function because the routes exist only once `beforeAll` has started the network.
 */
const base = (): string => `${network.routes[origin]}${pathname}/storage/v1`;

/**
 * Opens a session directly on the backend, without the sign-in pages, and gives the client its
 * token.
 */
const newPerson = async () => {
  const account = await backend.auth.accounts.create();
  const { access_token } = await backend.auth.openSession(account);
  const headers = { apikey: backendAnonKey, authorization: `Bearer ${access_token}` };
  return { id: account.id, headers, bucket: new StorageClient(base(), headers).from("attachments") };
};
const bytes = (text: string) => new TextEncoder().encode(text);

test("what is uploaded comes back the same, as a blob and as bare bytes", async () => {
  const { id, bucket } = await newPerson();
  // A buffer keeps each number modulo 256, so index 37 gives 259 and is stored as 3. All byte
  // values occur, also ones that are not valid UTF-8, so a detour through text would show.
  const odd = Buffer.from(Array.from({ length: 70_000 }, (_, index) => index * 7));
  // The client sends a blob inside a form and a buffer as the bare body, so both kinds of request
  // are covered.
  const uploads = { "a.png": new Blob([odd], { type: "image/png" }), "remote-files/b": odd };
  for (const [name, body] of Object.entries(uploads)) {
    const { data, error } = await bucket.upload(`${id}/${name}`, body, { contentType: "image/png" });
    expect({ data, error }).toMatchObject({ data: { fullPath: `attachments/${id}/${name}` }, error: null });
    const read = await bucket.download(`${id}/${name}`);
    expect(read.data?.type).toBe("image/png");
    expect(odd.equals(Buffer.from((await read.data?.arrayBuffer()) ?? new ArrayBuffer()))).toBe(true);
  }
  // The client asks this with HEAD, which the service treats as GET.
  expect((await bucket.exists(`${id}/a.png`)).data).toBe(true);
});

test("an object is replaced only when that is asked for, and leaves no old bytes behind", async () => {
  const { id, bucket } = await newPerson();
  // Earlier tests leave their objects in the shared folder, so only the difference counts.
  const before = readdirSync(join(folder, "objects")).length;
  await bucket.upload(`${id}/a.txt`, bytes("old"));
  expect((await bucket.upload(`${id}/a.txt`, bytes("new"))).error).toMatchObject({ statusCode: "409" });
  expect((await bucket.upload(`${id}/a.txt`, bytes("newer"), { upsert: true })).error).toBeNull();
  expect(await (await bucket.download(`${id}/a.txt`)).data?.text()).toBe("newer");
  // Three uploads wrote three files. One more than before means that the refused "new" and the
  // replaced "old" are both gone.
  expect(readdirSync(join(folder, "objects"))).toHaveLength(before + 1);

  // The name that has no object is missing from the answer and causes no error.
  expect((await bucket.remove([`${id}/a.txt`, `${id}/none`])).data).toMatchObject([{ name: `${id}/a.txt` }]);
  expect((await bucket.download(`${id}/a.txt`)).error).toMatchObject({
    statusCode: "404",
    message: "Object not found",
  });
  expect(readdirSync(join(folder, "objects"))).toHaveLength(before);
});

test("a list finds a file by its name, with its size", async () => {
  const { id, bucket } = await newPerson();
  // "bx1.txt" would be found as well if "_" in the search were a wildcard. The text "b_1.txt" has
  // 7 bytes, hence the size below.
  for (const name of ["b_1.txt", "bx1.txt", "a.txt", "transfers/c"]) await bucket.upload(`${id}/${name}`, bytes(name));
  const listed = await bucket.list(id, { limit: 10, search: "b_1.txt" });
  expect(listed.data).toMatchObject([{ name: "b_1.txt", metadata: { size: 7 } }]);
  // By name the order is a.txt, b_1.txt, bx1.txt, transfers; offset 1 skips the first.
  expect((await bucket.list(id, { limit: 3, offset: 1 })).data).toMatchObject([
    { name: "b_1.txt" },
    { name: "bx1.txt" },
    { name: "transfers", id: null },
  ]);
  // "transfers/c" is the newest object, but it shows only as a folder without a date and sorts
  // last here, so "a.txt" leads.
  const latest = await bucket.list(id, { limit: 1, sortBy: { column: "created_at", order: "desc" } });
  expect(latest.data).toMatchObject([{ name: "a.txt" }]);
});

test("another person's objects do not exist", async () => {
  const [owner, other] = [await newPerson(), await newPerson()];
  const path = `${owner.id}/secret.txt`;
  await owner.bucket.upload(path, bytes("secret"));
  expect((await other.bucket.download(path)).error).toMatchObject({ statusCode: "404" });
  expect((await other.bucket.createSignedUrl(path, 600)).error).toMatchObject({ statusCode: "404" });
  // Lists and removals answer with nothing rather than an error, so they don't reveal that the
  // object exists.
  expect((await other.bucket.list(owner.id)).data).toEqual([]);
  expect((await other.bucket.remove([path])).data).toEqual([]);
  // The upsert meets a row that this person may not change; the database refuses it, and the
  // owner's text must survive.
  expect((await other.bucket.upload(path, bytes("mine"), { upsert: true })).error).toMatchObject({ statusCode: "403" });
  expect(await (await owner.bucket.download(path)).data?.text()).toBe("secret");
  // Without an access token the HTTP status itself is 401, unlike the other failures, which say
  // 400 and put their code in the body.
  const nobody = new StorageClient(base(), { apikey: backendAnonKey }).from("attachments");
  expect((await nobody.download(path)).error).toMatchObject({ status: 401 });
});

test("a signed address opens one object to anyone, for as long as it was signed", async () => {
  const { id, bucket } = await newPerson();
  await bucket.upload(`${id}/a b.txt`, bytes("text"));
  await bucket.upload(`${id}/other.txt`, bytes("other"));
  const url = (await bucket.createSignedUrl(`${id}/a b.txt`, 600)).data?.signedUrl ?? "";
  expect(await (await fetch(url)).text()).toBe("text");
  // The token is bound to the one path it was signed for.
  expect((await fetch(url.replace("a%20b.txt", "other.txt"))).status).toBe(400);
  // 600,000 ms are the 600 seconds signed for. Only `Date` is faked, because the request still
  // needs real timers to finish.
  vi.useFakeTimers({ now: Date.now() + 600_000, toFake: ["Date"] });
  try {
    expect((await fetch(url)).status).toBe(400);
  } finally {
    vi.useRealTimers();
  }
});

test("what is no object gets an error the clients know", async () => {
  const { id, headers, bucket } = await newPerson();
  // One byte more than 64 MiB.
  const tooLarge = new Uint8Array(64 * 1_024 * 1_024 + 1);
  expect((await bucket.upload(`${id}/large`, tooLarge)).error).toMatchObject({ statusCode: "413" });
  // Pairs the HTTP status with the code in the body, since the two differ on purpose.
  const status = async (path: string, init?: RequestInit) => {
    const response = await fetch(`${base()}${path}`, { headers, ...init });
    return [response.status, (await response.json()).statusCode];
  };
  // "%00" decodes to a zero byte, outside the characters allowed, and 300 times "long" makes 1200
  // characters, above the 1024 allowed.
  for (const name of ["%00", "long".repeat(300)]) {
    expect(await status(`/object/attachments/${id}/${name}`, { method: "POST", body: "x" })).toEqual([400, "400"]);
  }
  // Reads skip the check of names: the zero byte is refused by the database, while "%ff" already
  // fails to decode.
  for (const name of ["%00", "%ff"]) expect(await status(`/object/attachments/${id}/${name}`)).toEqual([400, "400"]);
  expect(await status("/object/list/attachments", { method: "POST", body: "[" })).toEqual([400, "400"]);
  // A path outside "/object" yields an empty place, for which no row exists.
  expect(await status("/nothing")).toEqual([400, "404"]);
});
