/*
 * Runs the benchmarks named on the command line one after the other, each in a Node.js process of
 * its own, or lists them with their descriptions when none is named. An unknown name ends the run
 * before anything is measured, and a browser is sought only when there is something to run.
 */
import { spawnSync } from "node:child_process";
import { readdirSync, readFileSync } from "node:fs";
import { needChromium } from "./install-browsers.ts";

/** Lists what is measured, and measures what is named: "npm run bench -- start canvas", or "all". */
const names = readdirSync("bench")
  .filter((file) => file.endsWith(".ts"))
  .map((file) => file.replace(/\.ts$/, ""));

/** What the benchmark says of itself on top. */
const purpose = (name: string): string => {
  // The `s` flag lets the dot cross line breaks, so a comment of several lines is found whole; a
  // benchmark without one gives an empty text.
  const [, comment = ""] = /\/\*\*(.*?)\*\//s.exec(readFileSync(`bench/${name}.ts`, "utf8")) ?? [];
  return comment.replace(/\s*\n\s*\* ?/g, " ").trim();
};

const asked = process.argv.slice(2);
const unknown = asked.filter((name) => name !== "all" && !names.includes(name));
const chosen = asked.includes("all") ? names : asked;

if (unknown.length > 0) {
  console.error(`No such benchmark: ${unknown.join(", ")}. There are: ${names.join(", ")}.`);
  process.exit(1);
}
if (chosen.length === 0) {
  for (const name of names) console.log(`\n${name}\n  ${purpose(name)}`);
  console.log("\nnpm run bench -- <name> … runs the named ones, one after the other; “all” runs every one.");
}

const env = chosen.length > 0 ? { ...process.env, CHROMIUM_PATH: needChromium() } : process.env;
const failed = chosen.filter((name) => {
  console.log(`\n== ${name}\n`);
  // A benchmark that a signal killed has the status null, so it counts as failed too. The filter
  // goes on with the rest either way.
  return spawnSync(process.execPath, [`bench/${name}.ts`], { stdio: "inherit", env }).status !== 0;
});
if (failed.length > 0) {
  console.error(`\nFailed: ${failed.join(", ")}`);
  process.exit(1);
}
