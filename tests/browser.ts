import { type Browser, chromium } from "playwright-core";
import { findChromium } from "../tools/find-browsers.ts";

/** A Chromium of this machine, without a window. */
export const launchBrowser = async (): Promise<Browser> => {
  const executablePath = findChromium();
  if (!executablePath) throw new Error('No Chromium found. "npm test" installs one.');
  // Its microphone beeps once a second, and nobody has to allow it.
  const media = ["--use-fake-device-for-media-stream", "--use-fake-ui-for-media-stream"];
  const args = process.getuid?.() === 0 ? ["--no-sandbox", ...media] : media;
  const browser = await chromium.launch({ executablePath, args, timeout: 240_000 });
  // On a busy machine everything takes its time.
  browser.on("context", (context) => context.setDefaultTimeout(240_000));
  return browser;
};
