import { spawnSync } from "node:child_process";
import { needChromium, tryWebKit } from "./install-browsers.ts";

/**
 * All tests of the project; installs the browsers that the whole-app tests need when the machine has none. WebKit is left
 * out where it can't be had, unless "--with-webkit" asks for it.
 */
const run = (command: string, env: NodeJS.ProcessEnv = process.env): void => {
  const { status } = spawnSync(command, { shell: true, stdio: "inherit", env });
  if (status !== 0) process.exit(status ?? 1);
};

const chromium = needChromium();
const withWebKit = tryWebKit();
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
