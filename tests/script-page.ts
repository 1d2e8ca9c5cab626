/*
 * Bundles one module with Vite in memory and runs it as a plain script in a new Playwright page,
 * whose requests are all answered with a blank document.
 */
import { fileURLToPath } from "node:url";
import type { Browser, BrowserContextOptions, Page } from "playwright-core";
import { build } from "vite";

/** An empty page that runs one module, on an address where the browser offers all its storages. */
export const openScriptPage = async (browser: Browser, module: URL, device?: BrowserContextOptions): Promise<Page> => {
  const result = await build({
    configFile: false,
    logLevel: "warn",
    build: {
      write: false,
      rolldownOptions: {
        input: fileURLToPath(module),
        output: { format: "iife" },
        checks: { moduleLevelDirective: false, emptyImportMeta: false },
      },
    },
  });
  if (!("output" in result)) throw new Error("The page was not built");
  const page = await browser.newPage(device);
  await page.route("**", (route) => route.fulfill({ contentType: "text/html", body: "<!doctype html>" }));
  await page.goto("http://localhost/");
  await page.addScriptTag({ content: result.output[0].code });
  return page;
};
