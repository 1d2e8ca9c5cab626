import { spawnSync } from "node:child_process";
import { findChromium, hasWebKit } from "./find-browsers.ts";

const canInstallPackages = process.getuid?.() === 0 && spawnSync("apt-get", ["--version"]).status === 0;

/** The path of a Chromium, which is installed where the machine has none. Without one there is nothing to run. */
export const needChromium = (): string => {
  if (!findChromium()) {
    console.log("Installing a Chromium …");
    if (canInstallPackages) installPackages("chromium fonts-liberation fonts-noto-cjk");
    else spawnSync("playwright-core install chromium", { shell: true, stdio: "inherit" });
  }
  const chromium = findChromium();
  if (chromium) return chromium;
  console.error("No Chromium found. Install one, or name it in CHROMIUM_PATH.");
  process.exit(1);
};

/** Whether there is a WebKit, after installing one where that is possible. */
export const tryWebKit = (): boolean => {
  if (!hasWebKit() && canInstallPackages) {
    console.log("Installing a WebKit, the engine of every iPhone …");
    installPackages("webkit2gtk-driver xvfb libgl1-mesa-dri fonts-noto-core fonts-noto-cjk");
  }
  return hasWebKit();
};

/** Without what Debian recommends beside them, which would bring a desktop and a printer service along. */
const installPackages = (packages: string): void => {
  const options = "-y -qq --no-install-recommends -o DPkg::Lock::Timeout=600";
  const command = `apt-get update -qq && apt-get install ${options} ${packages}`;
  const env = { ...process.env, DEBIAN_FRONTEND: "noninteractive" };
  spawnSync(command, { shell: true, stdio: "inherit", env });
};
