import { spawnSync } from "node:child_process";
import { findChromium } from "./find-chromium.ts";

/** All tests of the project; installs the browser that the whole-app tests need when the machine has none. */
const run = (command: string, env: NodeJS.ProcessEnv = process.env): void => {
  const { status } = spawnSync(command, { shell: true, stdio: "inherit", env });
  if (status !== 0) process.exit(status ?? 1);
};

const installChromium = (): void => {
  console.log("Installing a Chromium for the whole-app tests …");
  const root = process.getuid?.() === 0;
  const debian = root && spawnSync("apt-get", ["--version"]).status === 0;
  if (debian)
    run("apt-get update -qq && DEBIAN_FRONTEND=noninteractive apt-get install -y -qq chromium fonts-noto-cjk");
  else run("playwright-core install chromium");
};

if (!findChromium()) installChromium();
const chromium = findChromium();
if (!chromium) {
  console.error("No Chromium found. Install one, or name it in CHROMIUM_PATH.");
  process.exit(1);
}

run("node tools/check.ts");
run("vite build --logLevel warn");
run("vitest run --project app", { ...process.env, CHROMIUM_PATH: chromium });
