import { type Browser, chromium } from "playwright-core";
import { findChromium } from "../tools/find-chromium.ts";

/** A Chromium of this machine, without a window. */
export const launchBrowser = (): Promise<Browser> => {
  const executablePath = findChromium();
  if (!executablePath) throw new Error('No Chromium found. "npm test" installs one.');
  return chromium.launch({ executablePath, args: process.getuid?.() === 0 ? ["--no-sandbox"] : [] });
};
