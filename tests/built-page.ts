import { mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { build } from "vite";

/** The folder of the page as `npm run build` makes it. All tests of a run share one; anyone else gets one of their own. */
export const builtPage = async (ownFolder: string): Promise<string> => {
  if (process.env.BUILT_PAGE) return process.env.BUILT_PAGE;
  // The test runner's own value would build the slow forms that libraries have for their developers.
  process.env.NODE_ENV = "production";
  await build({ logLevel: "warn", build: { outDir: ownFolder } });
  return ownFolder;
};

/** Runs before the first whole-app test, and what it returns after the last. */
export default async (): Promise<() => Promise<void>> => {
  const folder = await mkdtemp(join(tmpdir(), "mossferry-page-"));
  const { NODE_ENV } = process.env;
  process.env.BUILT_PAGE = await builtPage(folder);
  process.env.NODE_ENV = NODE_ENV;
  return () => rm(folder, { recursive: true });
};
