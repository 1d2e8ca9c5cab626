/*
 * Builds the page of backend-page, serves it through an emulated phone and lets its functions talk
 * to an emulated backend. The backend hangs on a network that records requests and can be told to
 * fail, and the tests use both to see what was really sent. The parts are started once in the
 * order in which they need each other, and closed the other way round.
 */
import { mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { fileURLToPath } from "node:url";
import type { Browser, Page } from "playwright-core";
import { build } from "vite";
import { afterAll, beforeAll, expect, test } from "vitest";
import { createBackend, type EmulatedBackend } from "#emulators/backend/backend-host.ts";
import { type EmulatedNetwork, serveNetwork } from "#emulators/network/serve-network.ts";
import { type PhoneServer, startPhone } from "#emulators/phone/start-phone.ts";
import type { BackendTestPage } from "./backend-page/main.ts";
import { launchBrowser } from "./browser.ts";

let browser: Browser;
let backend: EmulatedBackend;
let network: EmulatedNetwork;
let phone: PhoneServer;
let folder: string;

beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), "mossferry-backend-"));
  const page = join(folder, "page");
  // The page is bundled into the temporary folder without any config file, so the options given
  // here are the ones that count.
  await build({
    configFile: false,
    root: fileURLToPath(new URL("backend-page", import.meta.url)),
    logLevel: "error",
    build: { outDir: page, minify: false },
  });
  backend = await createBackend();
  network = await serveNetwork([backend]);
  phone = await startPhone({ port: 0, network, dataFolder: join(folder, "phones"), page: { folder: page } });
  browser = await launchBrowser();
});

// The question marks let the cleanup run through when the start broke off halfway.
afterAll(async () => {
  await browser?.close();
  await phone?.close();
  await network?.close();
  await rm(folder, { recursive: true, force: true });
});

/** Stands in the page, where the functions below run. */
declare const testPage: BackendTestPage;

const openPage = async (kind: string): Promise<Page> => {
  // A context of its own gives each page fresh storage; closing the browser ends them all.
  const page = await (await browser.newContext()).newPage();
  await page.goto(`${phone.url}/?phone=${kind}`);
  await page.waitForFunction(() => "testPage" in globalThis);
  return page;
};

test.each([
  ["android", [300_000, 300_000]],
  ["ios", [300_000, 300_000]],
  ["none", undefined],
])("tokens, rows and files reach the backend whole from a page (phone: %s)", async (kind, progress) => {
  const account = await backend.auth.accounts.create();
  const session = await backend.auth.openSession(account);
  // Expired before the page has sent anything, so the very first request has to get through by way
  // of a refresh.
  backend.auth.expireTokens(account);
  const page = await openPage(kind);
  const outcome = await page.evaluate((given) => testPage.useBackend(...given), [account.id, session] as const);
  expect(outcome).toEqual({
    inserted: 201,
    rows: [{ id: "c1", title: "潮汐" }],
    deleted: 204,
    files: [true, true],
    progress,
    listed: ["plain.png", "watched.png"],
    removed: 1,
  });
  // The header links an upload to its listener within the page and must be gone before the request
  // reaches the network.
  const uploads = network.faults.received({ path: "watched.png", method: "POST" });
  expect(uploads.some(({ headers }) => "x-mos-local-upload-progress" in headers)).toBe(false);
});

test("an upload with progress that breaks or is given up says so", async () => {
  const page = await openPage("android");
  // Each upload can fail in one way only within its time: the broken one has 20 seconds before it
  // would be given up, and the slow one is given up after 100 ms, long before its 30 seconds are
  // over.
  network.faults.add({ match: { path: "/broken.png" }, drop: "before" });
  network.faults.add({ match: { path: "/slow.png" }, delayMs: 30_000 });
  const outcomes = await page.evaluate(() =>
    Promise.all([testPage.failUpload("a/broken.png", 20_000), testPage.failUpload("a/slow.png", 100)]),
  );
  expect(outcomes).toEqual(["TypeError: Attachment upload network error", "Error: given up"]);
});
