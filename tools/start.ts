/*
 * Starts the app's emulated surroundings in one process and keeps them up until a signal comes.
 * The order matters: the data folder is locked before the backend is created in it, the network
 * serves the backend and the models, and the phone is given that network.
 */
import { createBackend } from "#emulators/backend/backend-host.ts";
import { vendorsWithKeys } from "#emulators/backend/model-proxy/vendor-keys.ts";
import { withComputers } from "#emulators/computer/computers.ts";
import { createModelHost } from "#emulators/models/model-host.ts";
import { serveNetwork } from "#emulators/network/serve-network.ts";
import { startPhone } from "#emulators/phone/start-phone.ts";
import { dataFolder, lockDataFolder } from "./data-folder.ts";

/** The app with everything around it on this machine: a phone in the browser window, the backend, models, a computer with agents. */
const port = Number(process.env.PORT || 4310);

/**
 * Any other failure is thrown on. As the return type is `never`, `network` and `phone` keep their
 * full types after the `catch`.
 */
function explainTakenPort(error: NodeJS.ErrnoException): never {
  if (error.code !== "EADDRINUSE") throw error;
  console.error(`Ports ${port} and ${port + 1} must be free; PORT=5310 npm start takes others.`);
  process.exit(1);
}

lockDataFolder(`Another Mossferry on this machine uses ${dataFolder}: stop that one first.`);

const backend = await createBackend({ folder: `${dataFolder}/backend`, realVendors: vendorsWithKeys(process.env) });
const reachable = withComputers(backend, `${dataFolder}/computers`);
/**
 * By default the phone gets port 4310 and the network 4311.
 */
const network = await serveNetwork([reachable, createModelHost()], port + 1).catch(explainTakenPort);
const phone = await startPhone({ port, network, dataFolder: `${dataFolder}/phones`, page: "development" }).catch(
  explainTakenPort,
);
// This can't be handed over earlier: the phone needs the network, and the network needs the
// backend.
backend.notices.pushService = phone.push;
if (process.env.LATEST_VERSION) backend.releases.latestVersion = process.env.LATEST_VERSION;

console.log(`
  Mossferry is at ${phone.url}

  an iPhone         ${phone.url}/?phone=ios
  a plain browser   ${phone.url}/?phone=none
  a second phone    the same address in a private window
  an update         LATEST_VERSION=9.0.0 npm start

  Ctrl+C stops it. What you write is kept; "npm run empty" forgets it.
`);

let stopping = false;
const stop = async (): Promise<void> => {
  // A second signal while the first is still closing things ends the process at once, so a close
  // that hangs can't hold it.
  if (stopping) process.exit(1);
  stopping = true;
  await phone.close();
  await network.close();
  process.exit(0);
};
process.on("SIGINT", () => void stop());
process.on("SIGTERM", () => void stop());
