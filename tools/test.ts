import { spawnSync } from "node:child_process";
import { findChromium, hasWebKit } from "./find-browsers.ts";

/**
 * All tests of the project; installs the browsers that the whole-app tests need when the machine has none. WebKit is left
 * out where it can't be had, unless "--with-webkit" asks for it.
 */
const run = (command: string, env: NodeJS.ProcessEnv = process.env): void => {
  const { status } = spawnSync(command, { shell: true, stdio: "inherit", env });
  if (status !== 0) process.exit(status ?? 1);
};

const canInstallPackages = process.getuid?.() === 0 && spawnSync("apt-get", ["--version"]).status === 0;

/** Without what Debian recommends beside them, which would bring a desktop and a printer service along. */
const installPackages = (packages: string): boolean => {
  const options = "-y -qq --no-install-recommends -o DPkg::Lock::Timeout=600";
  const command = `apt-get update -qq && apt-get install ${options} ${packages}`;
  const env = { ...process.env, DEBIAN_FRONTEND: "noninteractive" };
  return spawnSync(command, { shell: true, stdio: "inherit", env }).status === 0;
};

if (!findChromium()) {
  console.log("Installing a Chromium for the whole-app tests …");
  if (canInstallPackages) installPackages("chromium fonts-liberation fonts-noto-cjk");
  else run("playwright-core install chromium");
}
const chromium = findChromium();
if (!chromium) {
  console.error("No Chromium found. Install one, or name it in CHROMIUM_PATH.");
  process.exit(1);
}

if (!hasWebKit() && canInstallPackages) {
  console.log("Installing a WebKit, the engine of every iPhone …");
  installPackages("webkit2gtk-driver xvfb libgl1-mesa-dri fonts-noto-core fonts-noto-cjk");
}
const withWebKit = hasWebKit();
if (!withWebKit && process.argv.includes("--with-webkit")) {
  console.error("No WebKit found, and it could not be installed.");
  process.exit(1);
}

run("node tools/check.ts");
run(`vitest run --project app${withWebKit ? "" : " --exclude 'tests/webkit/**'"}`, {
  ...process.env,
  CHROMIUM_PATH: chromium,
});
if (!withWebKit) console.log("\nLeft out: the walk through the app in WebKit, which this machine does not have.");
