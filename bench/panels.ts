import { createBackend } from "#emulators/backend/backend-host.ts";
import { signInComputer } from "#emulators/computer/computer-account.ts";
import { createBackendClient } from "#engine/backend/http/backend-client.ts";
import { ComputerRelay } from "#engine/remote/relay/computer-relay.ts";
import { RelayConnection } from "#engine/remote/relay/relay-connection.ts";
import { RemoteAgentCloud } from "#engine/remote/relay/remote-agent-cloud.ts";
import { backendAnonKey, backendBaseUrl } from "#engine/shared/build-settings.ts";
import { newId } from "#engine/shared/identifiers.ts";
import { launchBrowser } from "../tests/browser.ts";
import { openScriptPage } from "../tests/script-page.ts";
import { screens } from "../tests/whole-app.ts";
import { slowDown } from "./canvas/page-watching.ts";
import { median } from "./shared/median.ts";

/**
 * The agents' panels on a phone whose processor is slowed four times: how much longer a diff of 10,000 lines takes to show
 * than one of 100, and a key in the search over 2,000 plugins than one over 20, and what the dialogs leave behind. Then what
 * a phone reads while it waits for a computer that has just answered with ten large panels.
 */
const rounds = 9;

process.env.NODE_ENV = "production";
const browser = await launchBrowser();
const page = await openScriptPage(browser, new URL("panels/panel-page.tsx", import.meta.url), screens.phone);
await slowDown(page);

const times = {
  shortDiff: [] as number[],
  longDiff: [] as number[],
  fewKeys: [] as number[],
  manyKeys: [] as number[],
};
for (let round = 0; round < rounds; round += 1) {
  times.shortDiff.push(await page.evaluate(() => timeDiff(100)));
  times.longDiff.push(await page.evaluate(() => timeDiff(10_000)));
  times.fewKeys.push(...(await page.evaluate(() => timeKeys(20))));
  times.manyKeys.push(...(await page.evaluate(() => timeKeys(2_000))));
}

const cdp = await page.context().newCDPSession(page);
await cdp.send("Emulation.setCPUThrottlingRate", { rate: 1 });
await cdp.send("Performance.enable");
const countListeners = async (): Promise<number> => {
  await cdp.send("HeapProfiler.collectGarbage");
  const { metrics } = await cdp.send("Performance.getMetrics");
  return metrics.find(({ name }) => name === "JSEventListeners")?.value ?? Number.NaN;
};
await page.evaluate(() => openAndCloseAll(1));
const listeners = await countListeners();
await page.evaluate(() => openAndCloseAll(20));
const listenersLeft = (await countListeners()) - listeners;
await browser.close();

const compare = (long: readonly number[], short: readonly number[]): string =>
  `${median(long).toFixed(0)} ms, ${(median(long) / median(short)).toFixed(2)} times the ${median(short).toFixed(0)} ms`;
console.log(`a diff of 10,000 lines shows after ${compare(times.longDiff, times.shortDiff)} of one of 100`);
console.log(`a key in the search over 2,000 plugins takes ${compare(times.manyKeys, times.fewKeys)} over 20`);
console.log(`opening and closing every dialog 20 times leaves ${listenersLeft} listeners`);

const backend = await createBackend();
const owner = await backend.auth.accounts.create();
const computer = new ComputerRelay(new RelayConnection(signInComputer(backend, owner)));
let bytesRead = 0;
const countingFetch: typeof fetch = async (input, init) => {
  const response = await backend.handle(new Request(input, init));
  bytesRead += (await response.clone().arrayBuffer()).byteLength;
  return response;
};
const phone = new RemoteAgentCloud({
  userId: async () => owner.id,
  clientOf: () =>
    createBackendClient({
      url: backendBaseUrl,
      apiKey: backendAnonKey,
      fetch: countingFetch,
      accessToken: async () => backend.auth.accessTokenFor(owner),
    }),
});

const [deviceId, epoch] = [newId(), newId()];
await computer.heartbeat(deviceId, "Computer", epoch, true, {});
const items = Array.from({ length: 2_000 }, (_, index) => ({
  id: `plugin-${index}`,
  title: `Plugin ${index}`,
  description: "Reads the tide gauge and writes down what it says. ".repeat(4),
}));
const askForPlugins = () =>
  phone.submit({
    id: newId(),
    deviceId,
    epoch,
    canvasId: newId(),
    nodeId: null,
    action: "command",
    commandPanel: { command: "plugins" },
  });
for (let answers = 0; answers < 10; answers += 1) {
  const { id } = await askForPlugins();
  await computer.claim(deviceId, epoch);
  await computer.finish(id, epoch, { commandPanel: { items } }, null);
}
const awaited = await askForPlugins();
bytesRead = 0;
await phone.commands(deviceId, awaited.id);
console.log(
  `after ten panels of ${(JSON.stringify(items).length / 1_000).toFixed(0)} kB, one look at the computer's commands reads ${(bytesRead / 1_000).toFixed(0)} kB`,
);
await backend.close?.();
