/*
 * Starts a development server over a data folder inside the project, then asks it for a source
 * file and, by several addresses, for a keychain with a known value.
 */
import { mkdirSync, mkdtempSync, rmSync } from "node:fs";
import { join } from "node:path";
import { fileURLToPath } from "node:url";
import { expect, onTestFinished, test } from "vitest";
import { createSecureStoragePlugin } from "./native/secure-storage.ts";
import { startPhone } from "./start-phone.ts";

const project = fileURLToPath(new URL("../..", import.meta.url));

test("while the page is being written, its sources are served, and no phone's keychain", async () => {
  // Where `npm start` keeps everything.
  const dataFolder = join(project, ".data");
  mkdirSync(dataFolder, { recursive: true });
  // The folder has to lie within the project: elsewhere, the test would not show that the server
  // holds back parts of the project itself.
  const folder = mkdtempSync(join(dataFolder, "test-"));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const keychain = join(folder, "secure-storage.json");
  createSecureStoragePlugin(keychain).internalSetItem({ prefixedKey: "session", data: "secret" });

  const phone = await startPhone({ port: 0, dataFolder: folder, page: "development" });
  onTestFinished(() => phone.close());
  const served = async (path: string) => (await fetch(phone.url + path)).text();
  expect(await served(`/@fs/${join(project, "engine/shared/async.ts")}`)).toContain("export const");
  for (const path of [`/@fs/${keychain}`, `/@fs/${keychain}?raw`, `/@fs/${keychain}?import`, `/@id/${keychain}?raw`]) {
    expect(await served(path), path).not.toContain("secret");
  }
});
