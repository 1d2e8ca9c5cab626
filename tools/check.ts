/*
 * Starts all the commands in `checks` at once, each in a shell, and prints a line as each one
 * ends. If one fails the others still run to their end, and only then does the program exit with
 * 1.
 */
import { spawn } from "node:child_process";

/** Everything that must hold before a commit, side by side; the output of a check is shown when it fails. */
const checks = {
  "types of the app": "tsc -p tsconfig.json",
  "types of tests and emulators": "tsc -p tsconfig.node.json",
  "lint and format": "biome check --error-on-warnings .",
  layers: "node tools/check-layers.ts",
  "no unused files, exports and packages": "knip",
  "unit tests": "vitest run --project unit --reporter=dot --silent=passed-only",
};

const started = Date.now();
/**
 * Counted from the start of the program, so the last figure printed is about the time of the
 * whole.
 */
const seconds = (): string => `${((Date.now() - started) / 1000).toFixed(1)} s`;

const run = (name: string, command: string): Promise<boolean> =>
  new Promise((done) => {
    const child = spawn(command, { shell: true, stdio: ["ignore", "pipe", "pipe"] });
    // The pieces are joined before they are decoded, since one may end in the middle of a UTF-8
    // character.
    const output: Buffer[] = [];
    child.stdout.on("data", (piece: Buffer) => output.push(piece));
    child.stderr.on("data", (piece: Buffer) => output.push(piece));
    // `close` comes once both streams have ended; at `exit` some output could still be on its way.
    child.on("close", (code) => {
      console.log(`${code === 0 ? "✓" : "✗"} ${name} (${seconds()})`);
      if (code !== 0) console.log(Buffer.concat(output).toString("utf8").trimEnd());
      done(code === 0);
    });
  });

const results = await Promise.all(Object.entries(checks).map(([name, command]) => run(name, command)));
if (results.includes(false)) process.exit(1);
