import { appendFileSync, mkdirSync, renameSync, statSync } from "node:fs";
import { dirname } from "node:path";
import { type PluginMethods, requiredText } from "../bridge/plugin-calls.ts";

const largest = 4_000_000;

/** Keeps the app's records in a file, one a line, and the file before it. */
export const createDiagnostics = (file: string) => {
  mkdirSync(dirname(file), { recursive: true, mode: 0o700 });
  return {
    write: (options) => {
      appendFileSync(file, `${requiredText(options, "message", "Missing message")}\n`, { mode: 0o600 });
      if (statSync(file).size > largest) renameSync(file, `${file}.old`);
    },
  } satisfies PluginMethods;
};
