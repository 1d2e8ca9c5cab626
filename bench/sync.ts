import { createBackend } from "#emulators/backend/backend-host.ts";
import { serveNetwork } from "#emulators/network/serve-network.ts";
import { createBackendClient } from "#engine/backend/http/backend-client.ts";
import { backendAnonKey, backendBaseUrl } from "#engine/shared/build-settings.ts";
import { WorkspaceRepository } from "#engine/store/repository/workspace-repository.ts";
import { MemoryStorage } from "#engine/store/testing/memory-storage.ts";
import { MemoryVault } from "#engine/store/testing/memory-vault.ts";
import { launchBrowser } from "../tests/browser.ts";
import { openScriptPage } from "../tests/script-page.ts";
import type { AccountAccess, SyncPage } from "./sync/browser-page.ts";

/**
 * The sync engine in a real browser's page, over the emulated backend with 50 ms for each request: the first pull of a
 * large account beside its bare requests; what accounts cost while nothing happens; and how long the page's thread is held
 * by a merge, on a processor slowed down to that of a phone.
 */
const latencyMs = 50;
const largeAccount = 10_000;
const mergedCards = 5_000;
const phoneSlowdown = 4;
const quietMs = 61_000;

const answer = "潮汐由月亮和太阳的引力引起。The sea rises twice a day. ".repeat(200).slice(0, 8_000);
const idOf = (index: number): string => `card-${(index * 7_919) % 100_003}`;
const cardRow = (index: number) => ({
  id: idOf(index),
  canvas_id: "canvas",
  parent_id: index > 0 ? idOf(Math.floor(index / 10)) : null,
  user_message: "Why?",
  assistant_message: `${index} ${answer}`,
  status: "done",
  created_at: index + 1,
  updated_at: index + 1,
});
const lostFile = { id: crypto.randomUUID(), name: "lost.txt", mediaType: "text/plain", kind: "text", size: 9 };

const backend = await createBackend();
const network = await serveNetwork([backend]);
const { origin, pathname } = new URL(backendBaseUrl);
const url = `${network.routes[origin]}${pathname}`;

/** As its other devices have left it. */
const createAccount = async (cards: number, attachments: readonly object[] = []): Promise<AccountAccess> => {
  const { id: userId, ...person } = await backend.auth.accounts.create();
  const { access_token: token } = await backend.auth.openSession({ id: userId, ...person });
  const client = createBackendClient({ url, apiKey: backendAnonKey, accessToken: async () => token, fetch });
  const insert = async (table: string, rows: readonly object[]): Promise<void> => {
    const { error } = await client.from(table).insert(rows);
    if (error) throw new Error(error.message);
  };
  const device = await WorkspaceRepository.open({ storage: new MemoryStorage() }, new MemoryVault());
  await device.prepareSyncForUser(userId);
  await insert(
    "settings",
    (await device.getSyncSnapshot(userId)).rows.flatMap(({ row }) => row ?? []),
  );
  await insert("canvases", [{ id: "canvas", title: "Tides", created_at: 1, updated_at: 1 }]);
  for (let start = 0; start < cards; start += 500) {
    await insert(
      "nodes",
      Array.from({ length: 500 }, (_, index) => cardRow(start + index)),
    );
  }
  const attachments_json = JSON.stringify(attachments);
  if (attachments.length > 0) await insert("nodes", [{ ...cardRow(cards), attachments_json }]);
  return { url, userId, token };
};

/** Stands in the browser's page. */
declare const syncPage: SyncPage;

const browser = await launchBrowser();
const openPage = async () => {
  const page = await openScriptPage(browser, new URL("sync/browser-page.ts", import.meta.url));
  await page.unroute("**");
  await page.context().grantPermissions(["local-network-access"]);
  return page;
};

const run = async (): Promise<void> => {
  const page = await openPage();
  const large = await createAccount(largeAccount);
  const unsettled = await createAccount(largeAccount, [{ ...lostFile, file: `${lostFile.id}.txt` }]);
  network.faults.add({ match: {}, delayMs: latencyMs });

  const { ms, cards, requests } = await page.evaluate((access) => syncPage.firstSync(access), large);
  const bareMs = await page.evaluate((sent) => syncPage.sendBare(sent), requests);
  console.log(
    `first pull of ${cards} cards: ${requests.length} requests in ${(ms / 1_000).toFixed(1)} s, ` +
      `${(ms / bareMs).toFixed(2)} times as long as the bare requests`,
  );

  await page.evaluate((access) => syncPage.firstSync(access), unsettled);
  const expected = Math.floor(quietMs / 15_000);
  const [quiet = 0, withLostFile = 0] = await page.evaluate((length) => syncPage.countRequests(length), quietMs);
  console.log(
    `a quiet minute with ${cards} cards: ${quiet} requests, ${(quiet / expected).toFixed(2)} for each 15 s; ` +
      `while a file is missing ${withLostFile}, ${(withLostFile / expected).toFixed(2)} for each 15 s`,
  );
  await page.close();

  const phone = await openPage();
  const debug = await phone.context().newCDPSession(phone);
  const merged = await createAccount(mergedCards);
  for (const slowdown of [1, phoneSlowdown]) {
    await debug.send("Emulation.setCPUThrottlingRate", { rate: slowdown });
    const { longestMergeTaskMs } = await phone.evaluate((access) => syncPage.firstSync(access), merged);
    const atOnceMs = await phone.evaluate((access) => syncPage.mergeAtOnce(access), merged);
    console.log(
      `merging ${mergedCards} cards, processor slowed down ${slowdown} times: the longest task takes ` +
        `${longestMergeTaskMs.toFixed(0)} ms, ${(longestMergeTaskMs / atOnceMs).toFixed(2)} of a merge at once`,
    );
  }
};

try {
  await run();
} finally {
  await browser.close();
  await network.close();
}
