import { accessSync, constants } from "node:fs";
import { delimiter, join } from "node:path";
import { chromium } from "playwright-core";

/** The path of a Chromium: the one named in CHROMIUM_PATH, else one on PATH, else the one that playwright installed. */
export const findChromium = (): string | null => {
  const onPath = findOnPath("chromium", "chromium-browser", "google-chrome", "google-chrome-stable");
  return [process.env.CHROMIUM_PATH ?? "", ...onPath, chromium.executablePath()].find(isProgram) ?? null;
};

/** Whether this machine has a WebKit that tests can drive, and a screen for it that nobody sees. */
export const hasWebKit = (): boolean =>
  ["WebKitWebDriver", "Xvfb"].every((program) => findOnPath(program).some(isProgram));

const findOnPath = (...names: readonly string[]): readonly string[] =>
  (process.env.PATH ?? "").split(delimiter).flatMap((folder) => names.map((name) => join(folder, name)));

const isProgram = (path: string): boolean => {
  try {
    accessSync(path, constants.X_OK);
    return path !== "";
  } catch {
    return false;
  }
};
