/*
 * Puts together the text of one script from a bundle of the screen's code, a call that installs
 * the phone with the given settings, and the bridge scripts of two Capacitor packages. The bundle
 * is built in memory once and shared by later calls, while settings and bridges are added anew
 * each time.
 */
import { readFile } from "node:fs/promises";
import { createRequire } from "node:module";
import { dirname, join } from "node:path";
import { fileURLToPath } from "node:url";
import { build } from "vite";
import type { PhoneSettings } from "../emulated-phone.ts";

const entry = fileURLToPath(new URL("../screen/install-phone.ts", import.meta.url));
const { resolve } = createRequire(import.meta.url);

/**
 * Each key is a condition that the page itself tests, after installPhone has run; the value is a
 * package and the script's path inside it.
 */
const bridgeScripts = {
  "window.androidBridge": ["@capacitor/android", "capacitor/src/main/assets/native-bridge.js"],
  "window.webkit?.messageHandlers?.bridge": ["@capacitor/ios", "Capacitor/Capacitor/assets/native-bridge.js"],
} as const;

/** The page's first script: our side of the phone, then the public packages' own bridge script for the chosen platform. */
export const phoneScript = async (settings: PhoneSettings): Promise<string> => {
  const bridges = Object.entries(bridgeScripts).map(async ([condition, [name, path]]) => {
    const script = await readFile(join(dirname(resolve(`${name}/package.json`)), path), "utf8");
    return `if (${condition}) {\n${script}\n}`;
  });
  // The enclosing function keeps the bundle's variable emulatedPhoneScreen out of the page's
  // globals.
  return [
    `(() => {\n${await screenScript()}\nemulatedPhoneScreen.installPhone(${JSON.stringify(settings)});\n})();`,
    ...(await Promise.all(bridges)),
  ].join("\n");
};

/**
 * Holds the promise and not the text, so that calls made during the first build wait for it and
 * start no second one.
 */
let bundled: Promise<string> | undefined;

const screenScript = (): Promise<string> => {
  bundled ??= bundleScreen();
  return bundled;
};

const bundleScreen = async (): Promise<string> => {
  const results = await build({
    configFile: false,
    publicDir: false,
    logLevel: "warn",
    build: {
      write: false,
      minify: false,
      target: "es2024",
      lib: { entry, formats: ["iife"], name: "emulatedPhoneScreen" },
    },
  });
  // Vite's build may return one result, a list or a watcher; a watcher has no output.
  const [result] = [results].flat();
  if (!result || !("output" in result)) throw new Error("The phone's script was not built");
  return result.output[0].code;
};
