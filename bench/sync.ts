import { createBackend } from "#emulators/backend/backend-host.ts";
import { serveNetwork } from "#emulators/network/serve-network.ts";
import { createBackendClient } from "#engine/backend/http/backend-client.ts";
import { backendAnonKey, backendBaseUrl } from "#engine/shared/build-settings.ts";
import { launchBrowser } from "../tests/browser.ts";
import { openScriptPage } from "../tests/script-page.ts";
import type { DeviceOptions, SyncPage } from "./sync/browser-page.ts";

const latencyMs = 50;

const backend = await createBackend();
const network = await serveNetwork([backend]);
const { origin, pathname } = new URL(backendBaseUrl);
const url = `${network.routes[origin]}${pathname}`;

const answer = "潮汐由月亮和太阳的引力引起。The sea rises twice a day. ".repeat(160).slice(0, 8_000);

const createAccount = async (cards: number): Promise<DeviceOptions> => {
  const account = await backend.auth.accounts.create();
  const { access_token: token } = await backend.auth.openSession(account);
  const client = createBackendClient({ url, apiKey: backendAnonKey, accessToken: async () => token, fetch });
  const insert = async (table: string, rows: readonly object[]): Promise<void> => {
    const { error } = await client.from(table).insert(rows);
    if (error) throw new Error(error.message);
  };
  await insert("canvases", [{ id: "canvas", title: "Tides", created_at: 1, updated_at: 1 }]);
  for (let start = 0; start < cards; start += 500) {
    await insert("nodes", Array.from({ length: 500 }, (_, index) => cardRow(start + index)));
  }
  return { url, userId: account.id, token };
};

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

const browser = await launchBrowser();
const account = await createAccount(10_000);
network.faults.add({ match: {}, delayMs: latencyMs });
const page = await openScriptPage(browser, new URL("sync/browser-page.ts", import.meta.url));
await page.unroute("**");
page.on("console", (m) => console.log(m.text()));
declare const syncPage: SyncPage;
page.on("requestfailed", (r) => console.log("FAILED", r.method(), r.url().slice(0, 200), r.failure()?.errorText)); page.on("response", (r) => { if (r.status() >= 400) console.log(r.status(), r.url()); });
const pull = await page.evaluate((options) => syncPage.firstPull(options), account);
const kinds = new Map<string, number>();
for (const r of pull.requests) { const k = `${r.method} ${r.url.replace(/.*v1\//, "").replace(/\?.*/, "")}`; kinds.set(k, (kinds.get(k) ?? 0) + 1); }
console.log(pull.ms, pull.longestTaskMs, pull.cards, pull.requests.length, kinds);
console.log(await page.evaluate((requests) => syncPage.sendBare(requests), pull.requests));
await browser.close();
await network.close();
