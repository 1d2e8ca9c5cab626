/*
 * Drives the codebase store through its public methods against an in-memory database and an
 * emulated repository host. Tests share the network but start with an empty database and no
 * faults. A store opened again within a test finds what the earlier one wrote, which stands for a
 * restart of the app or a second account. The reported phases serve as evidence: when they include
 * cloning, the repository was not in the database.
 */
import "fake-indexeddb/auto";
import { beforeEach, expect, test, vi } from "vitest";
import type { FaultRule } from "#emulators/network/faults.ts";
import { createNetwork } from "#emulators/network/in-process-network.ts";
import { createRepositoryHost } from "#emulators/web/repositories/repository-host.ts";
import { codebaseFailures } from "#engine/language/failures/codebase-failures.ts";
import { requestToPromise } from "#engine/platform/object-database.ts";
import { interceptedTarget } from "#engine/platform/web-view-http.ts";
import { failureText } from "#engine/shared/failures.ts";
import { newId } from "#engine/shared/identifiers.ts";
import { CodebaseStore } from "./codebase-store.ts";
import { followingFetch } from "./testing/following-fetch.ts";

const network = createNetwork([createRepositoryHost()]);
const ferry = "https://github.com/tidewater/ferry-times";

/**
 * A further store has its own queues for imports and changes, so it meets the first one nowhere
 * but in the database. A test passes its own fetch when the answer must not come from the emulated
 * network.
 */
const openStore = (fetch = followingFetch(network)): CodebaseStore => new CodebaseStore({ fetch, interceptedTarget });

let store: CodebaseStore;

beforeEach(() => {
  // A new factory holds no databases. Without it, a repository imported by an earlier test would
  // be found, and its download skipped.
  vi.stubGlobal("indexedDB", new IDBFactory());
  vi.spyOn(console, "warn").mockImplementation(() => undefined);
  network.faults.clear();
  store = openStore();
});

/**
 * Reads `store` when called, so it follows a test that has put a newly opened store in its place.
 */
const importWithPhases = async (address: string) => {
  const phases: string[] = [];
  const codebase = await store.registerOnline(address, ({ phase }) => phases.push(phase));
  return { codebase, phases };
};

test.each([
  ["github.com/tidewater/ferry-times", "a download without its length"],
  ["github.com/tidewater/ferry-clock", "a repository that was renamed"],
  ["gitlab.com/tidewater/tools/ferry-times", "a subgroup"],
  ["bitbucket.org/tidewater/ferry-times", "another name for the branch"],
  ["gitee.com/tidewater/ferry-times", "a signed address"],
  ["codeberg.org/tidewater/ferry-times", "an archive like Git's own"],
])("imports %s: %s", async (address) => {
  const { codebase, phases } = await importWithPhases(`https://${address}.git`);
  expect(codebase).toMatchObject({ kind: "online", source: `https://${address}`, available: true });
  expect(phases).toEqual(["connecting", "checking-snapshot", "cloning", "checking-readable", "finalizing"]);
  // The order is by code units, not by alphabet: "R" (0x52) comes before "b" (0x62), and "t"
  // before "渡".
  expect(await store.pathsForWorkspace(codebase.id)).toEqual([
    "README.md",
    "bin/ferry",
    "src/timetable.ts",
    "src/渡轮.txt",
  ]);
  // The first address ended in ".git", this one ends in "/". Both lead to the same source, so the
  // stored codebase is returned with the same id, and the phases between the first and the last
  // are left out.
  const again = await importWithPhases(`https://${address}/`);
  expect(again).toEqual({ codebase, phases: ["connecting", "finalizing"] });
});

/**
 * The status is 200, so the check of the response lets it pass. It must fail later, where the
 * metadata is parsed as JSON or the archive is tested for the first bytes of a zip.
 */
const page = { status: 200, body: "<!DOCTYPE html>" };
const information = { host: "api.github.com" };
const archive = { host: "codeload.github.com" };
const leadsTo = (location: string) => ({ status: 302, headers: { location } });

/**
 * Faults on the information strike before the branch is known, those on the archive after it. The
 * length 25165825 is one byte more than 24 MiB (24 × 1048576 = 25165824), and the body itself is
 * tiny, so the announced length must decide. Codeberg can be imported from, yet a GitHub
 * repository may not be redirected there: the permitted hosts belong to the source.
 */
const failing: readonly (readonly [name: string, fault: FaultRule, failure: string])[] = [
  ["a host out of reach", { match: information, drop: "before" }, `${codebaseFailures.unreachable[0]}：fetch failed`],
  ["no such repository", { match: information, response: { status: 404 } }, codebaseFailures.notFound[0]],
  ["too many requests", { match: information, response: { status: 429 } }, codebaseFailures.refused[0]],
  [
    "a time to wait",
    { match: archive, response: { status: 429, headers: { "retry-after": "60" } } },
    codebaseFailures.refused[0],
  ],
  [
    "a broken host",
    { match: archive, response: { status: 502 } },
    failureText(codebaseFailures.httpError, { status: 502 }),
  ],
  ["a page for an answer", { match: information, response: page }, codebaseFailures.answerInvalid[0]],
  ["a sign-in page for an archive", { match: archive, response: page }, codebaseFailures.noArchive[0]],
  [
    "an archive that is too large",
    { match: archive, response: { ...page, headers: { "content-length": "25165825" } } },
    codebaseFailures.archiveTooLarge[0],
  ],
  ["a download that breaks off", { match: archive, cutAfterBytes: 100 }, codebaseFailures.notDownloaded[0]],
  [
    "a way to another host",
    { match: information, response: leadsTo("https://codeberg.org/api/v1/repos/tidewater/ferry-times") },
    codebaseFailures.redirected[0],
  ],
];

test.each(failing)("says what was wrong with %s, and stores nothing", async (_, fault, failure) => {
  network.faults.add(fault);
  await expect(store.registerOnline(ferry)).rejects.toThrow(failure);
  // With the fault gone the same address must be cloned again. Had the failed attempt left a
  // listed codebase, the import would skip that phase.
  network.faults.clear();
  expect((await importWithPhases(ferry)).phases).toContain("cloning");
});

test("waits 15 seconds for an answer that does not end, and lets deletions through meanwhile", async () => {
  const { codebase } = await importWithPhases("https://codeberg.org/tidewater/ferry-times");
  const canvas = newId();
  await store.attachToCanvas(canvas, [codebase.id]);
  // The real import above comes first, as its timers must run. Just these two functions are
  // replaced, so other scheduling goes on while the clock stands still.
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  const asked = Promise.withResolvers<void>();
  const stalling = openStore(async () => {
    asked.resolve();
    // This stream never delivers a byte and never closes. The headers have arrived, so what runs
    // out is the time for reading the body, which the same deadline covers.
    return new Response(new ReadableStream());
  });
  // The expectation is attached before the clock moves, so that the rejection finds a handler when
  // it comes.
  const stalled = expect(stalling.registerOnline(ferry)).rejects.toThrow(codebaseFailures.timeout[0]);
  // From here the import is certain to be under way and holds the import queue. The deletion that
  // follows uses the queue for changes and must finish without any advance of the clock.
  await asked.promise;
  await stalling.detachCanvas(canvas);
  expect(await stalling.listForCanvas(canvas)).toEqual([]);
  await vi.advanceTimersByTimeAsync(15_000);
  await stalled;
  vi.useRealTimers();
});

test("keeps a codebase for as long as a canvas uses it", async () => {
  const [sea, sky] = [newId(), newId()];
  const { codebase } = await importWithPhases(ferry);
  const other = (await importWithPhases("https://codeberg.org/tidewater/ferry-times")).codebase;
  // An id given twice is bound once. Adding both bindings would fail, as they have the same key.
  expect(await store.attachToCanvas(sea, [codebase.id, codebase.id])).toEqual([codebase.id]);
  expect(await store.attachToCanvas(sky, [codebase.id])).toEqual([codebase.id]);
  // The result names `other` alone, because the canvas used `codebase` before. Rolling back
  // exactly this result therefore leaves the older use in place.
  const added = await store.attachToCanvas(sea, [codebase.id, other.id]);
  expect(added).toEqual([other.id]);
  await store.rollbackCanvasAttach(sea, added);
  expect(await store.listForCanvas(sea)).toEqual([codebase]);

  // The app starts again: only what was never sent is gone.
  store = openStore();
  await store.initialize();
  await expect(store.validateWorkspaceIds([other.id])).rejects.toThrow(codebaseFailures.unavailable[0]);
  // The sea canvas has nothing left, but sky still uses the codebase. So neither this call nor the
  // release after it deletes anything; detaching sky does.
  expect(await store.detachFromCanvas(sea, codebase.id)).toEqual([]);
  await store.releaseWorkspace(codebase.id);
  expect(await store.listForCanvas(sky)).toEqual([codebase]);
  await store.detachCanvas(sky);
  await expect(store.attachToCanvas(sky, [codebase.id])).rejects.toThrow(codebaseFailures.unavailable[0]);
  expect((await importWithPhases(ferry)).phases).toContain("cloning");

  // One more than the limit of 20. These ids belong to no codebase, so the expected failure also
  // shows that the number is checked before any lookup.
  const tooMany = Array.from({ length: 21 }, newId);
  await expect(store.attachToCanvas(sea, tooMany)).rejects.toThrow(codebaseFailures.tooManyCodebases[0]);
  await expect(store.listForCanvas("sea")).rejects.toThrow(codebaseFailures.canvasIdInvalid[0]);
});

// Each store has its own import queue, so both may download. The transaction that lists the
// codebase looks for the source again, and the later one drops its own files and returns the row
// it finds.
test("two accounts that import the same at once get the same codebase", async () => {
  const [one, other] = await Promise.all([store.registerOnline(ferry), openStore().registerOnline(ferry)]);
  expect(other).toEqual(one);
});

/** How many files lie in the database, whether their codebase is listed or not. */
const storedFiles = async (): Promise<number> => {
  const database = await requestToPromise(indexedDB.open("mossferry-codebases"));
  const count = await requestToPromise(database.transaction("files").objectStore("files").count());
  database.close();
  return count;
};

test("says that the storage is full, and keeps no half of a codebase, also when the app ends with it half written", async () => {
  const full = new DOMException("", "QuotaExceededError");
  // Files are written with `put` and the codebase's row with `add`. So the files are committed in
  // their own transactions first, and the failure strikes when the codebase is to be listed.
  const filling = vi.spyOn(IDBObjectStore.prototype, "add").mockImplementation(() => {
    throw full;
  });
  await expect(store.registerOnline(ferry)).rejects.toThrow(codebaseFailures.storageFull[0]);
  expect(await storedFiles()).toBe(0);

  // Nothing is tidied up.
  vi.spyOn(IDBObjectStore.prototype, "delete").mockImplementationOnce(() => {
    throw full;
  });
  await expect(store.registerOnline(ferry)).rejects.toThrow();
  filling.mockRestore();
  expect(await storedFiles()).toBeGreaterThan(0);
  store = openStore();
  await store.initialize();
  expect(await storedFiles()).toBe(0);
  expect((await importWithPhases(ferry)).phases).toContain("cloning");
});

/**
 * The form in which the native layer hands over a response: the app's own address, with the real
 * target encoded in `u`.
 */
const native = (target: string): string =>
  `https://localhost/_capacitor_http_interceptor_?u=${encodeURIComponent(target)}`;

// The failure for a missing branch marks the addresses that are accepted: the check has passed,
// and the empty object is then read as metadata. The others fail earlier, for a wrong scheme, a
// port, a host that is not the service's, or a target that is no address.
test.each([
  ["http://api.github.com/repos", codebaseFailures.redirected[0]],
  ["https://api.github.com:444/repos", codebaseFailures.redirected[0]],
  [native("https://evil.example/"), codebaseFailures.proxyUntrusted[0]],
  [native("http://api.github.com/"), codebaseFailures.proxyUntrusted[0]],
  [native("nowhere"), codebaseFailures.proxyInvalid[0]],
  [native("https://api.github.com/repos"), codebaseFailures.noBranch[0]],
  ["capacitor://localhost/", codebaseFailures.noBranch[0]],
  ["", codebaseFailures.noBranch[0]],
])("an answer from %s: %s", async (url, failure) => {
  // `url` is a getter without a setter and is empty on a constructed response, so an own property
  // has to cover it.
  const answering = openStore(async () => Object.defineProperty(Response.json({}), "url", { value: url }));
  await expect(answering.registerOnline(ferry)).rejects.toThrow(failure);
});
