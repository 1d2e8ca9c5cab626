import { createHash, randomUUID } from "node:crypto";
import { existsSync, readFileSync, renameSync, rmSync, writeFileSync } from "node:fs";
import { createRequire } from "node:module";
import { dirname, join } from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import { fileURLToPath } from "node:url";
import { zstdCompressSync, zstdDecompressSync } from "node:zlib";
import { PGlite, type PGliteOptions } from "@electric-sql/pglite";
import { pgcrypto } from "@electric-sql/pglite/contrib/pgcrypto";
import { applySchema, schemaFiles } from "./apply-schema.ts";
import { FolderInUseError, lockFolder } from "./lock-folder.ts";

/** Starts PostgreSQL in this process, on the data in the folder or in memory, with the schema of today. */
export const startPostgres = async (folder: string | undefined): Promise<PGlite> => {
  const complete = folder && join(folder, "complete");
  if (complete && existsSync(complete)) {
    const postgres = await create({ dataDir: folder });
    await applySchema(postgres);
    return postgres;
  }
  // A first start that was interrupted left a part of an empty database, which would never open again.
  if (folder) rmSync(folder, { recursive: true, force: true });
  const postgres = await create({ dataDir: folder, loadDataDir: await emptyDatabase() });
  if (complete) writeFileSync(complete, "");
  return postgres;
};

const engineFile = join(dirname(createRequire(import.meta.url).resolve("@electric-sql/pglite")), "pglite.wasm");

const create = async (options: PGliteOptions): Promise<PGlite> => {
  const pgliteWasmModule = await WebAssembly.compile(readFileSync(engineFile));
  return PGlite.create({ ...options, pgliteWasmModule, extensions: { pgcrypto } });
};

/**
 * Making a database takes seconds, loading a made one a fraction of that. So it is made once for each schema and kept
 * beside the installed packages, as other tools keep what they can make again.
 */
const emptyDatabase = async (): Promise<Blob> => {
  const cache = fileURLToPath(new URL("../../../node_modules/.cache/mossferry/", import.meta.url));
  const file = join(cache, `database-${schemaHash()}.tar.zst`);
  while (!existsSync(file)) {
    try {
      const release = lockFolder(cache);
      try {
        // The lock does not keep threads of one process apart, so that two of them may get here.
        const made = `${file}.${randomUUID()}`;
        writeFileSync(made, zstdCompressSync(await makeDatabase()));
        renameSync(made, file);
      } finally {
        release();
      }
    } catch (error) {
      // Tests start many processes at once; one of them makes the database for all.
      if (!(error instanceof FolderInUseError)) throw error;
      await wait(50);
    }
  }
  return new Blob([zstdDecompressSync(readFileSync(file))], { type: "application/x-tar" });
};

const schemaHash = (): string => {
  const hash = createHash("sha256").update(readFileSync(engineFile));
  for (const { version, text } of schemaFiles()) hash.update(`${version}\n${text}\n`);
  return hash.digest("hex").slice(0, 16);
};

const makeDatabase = async (): Promise<Uint8Array> => {
  const postgres = await create({ initDbStartParams: ["--wal-segsize=1"] });
  await applySchema(postgres);
  const data = await postgres.dumpDataDir("none");
  await postgres.close();
  return new Uint8Array(await data.arrayBuffer());
};
