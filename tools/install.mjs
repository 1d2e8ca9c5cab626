// Runs with whatever Node.js the machine has, before the project's own one is there.
import { spawnSync } from "node:child_process";
import { existsSync, readFileSync } from "node:fs";
import { fileURLToPath } from "node:url";

const root = fileURLToPath(new URL("..", import.meta.url));
const packagesIn = (file) => {
  try {
    return JSON.parse(readFileSync(`${root}${file}`, "utf8")).packages;
  } catch {
    // It is missing, or was never written to its end.
    return {};
  }
};

/** Whether all is there as package-lock.json names it. Whoever installs, npm leaves its own list when it has come to the end. */
const isInstalled = () => {
  const { "": _project, ...wanted } = packagesIn("package-lock.json");
  const found = packagesIn("node_modules/.package-lock.json");
  const isThere = (place) =>
    found[place] === undefined
      ? wanted[place].optional === true
      : found[place].version === wanted[place]?.version && existsSync(`${root}${place}/package.json`);
  // The project's own Node.js comes by a script, which may have been left out.
  return Object.keys({ ...wanted, ...found }).every(isThere) && existsSync(`${root}node_modules/.bin/node`);
};

if (!isInstalled()) {
  console.log("Installing the project's packages …");
  const npm = process.platform === "win32" ? "npm.cmd" : "npm";
  const { status } = spawnSync(npm, ["ci", "--no-audit", "--no-fund", "--loglevel=error"], {
    cwd: root,
    stdio: "inherit",
    shell: process.platform === "win32",
  });
  if (status !== 0) process.exit(status ?? 1);
}
