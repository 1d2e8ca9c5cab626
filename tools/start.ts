import { createBackend } from "#emulators/backend/backend-host.ts";
import { createModelHost } from "#emulators/models/model-host.ts";
import { serveNetwork } from "#emulators/network/serve-network.ts";
import { startPhone } from "#emulators/phone/start-phone.ts";
import { dataFolder } from "./data-folder.ts";

/** The app with everything around it on this machine: a phone in the browser window, the backend, models that answer. */
const phonePort = Number(process.env.PORT || 4310);

const network = await serveNetwork(
  [await createBackend({ folder: `${dataFolder}/backend` }), createModelHost()],
  phonePort + 1,
);
const phone = await startPhone({ port: phonePort, network, dataFolder: `${dataFolder}/phones`, page: "development" });

console.log(`
  Mossferry is at ${phone.url}

  an iPhone       ${phone.url}/?phone=ios
  a plain browser ${phone.url}/?phone=none
  another phone   the same address in a private window

  Ctrl+C stops it; everything written is kept until "npm run empty".
`);

let stopping = false;
const stop = async (): Promise<void> => {
  if (stopping) process.exit(1);
  stopping = true;
  await phone.close();
  await network.close();
  process.exit(0);
};
process.on("SIGINT", () => void stop());
process.on("SIGTERM", () => void stop());
