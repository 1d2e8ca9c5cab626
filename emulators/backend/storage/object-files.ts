/*
 * Keeps each upload under a fresh random version, in a folder if one is given and otherwise in
 * memory for as long as the process runs. Bytes under a version are not overwritten: a replacement
 * gets a new version, and the caller has to remove the old one.
 */
import { randomUUID } from "node:crypto";
import { mkdirSync } from "node:fs";
import { readFile, rename, rm, writeFile } from "node:fs/promises";
import { join } from "node:path";

/** The bytes of stored objects, by versions that are made up here. No name from outside ever becomes a file's name. */
export interface ObjectFiles {
  /** Keeps the bytes and returns their version. */
  write(bytes: Uint8Array<ArrayBuffer>): Promise<string>;
  read(version: string): Promise<Uint8Array<ArrayBuffer>>;
  remove(version: string): Promise<void>;
}

export const objectFiles = (folder: string | undefined): ObjectFiles => {
  if (!folder) return objectsInMemory();
  mkdirSync(folder, { recursive: true });
  return {
    write: async (bytes) => {
      const version = randomUUID();
      // The rename comes last, so a file that bears a bare version is complete; a write that
      // breaks off leaves only a ".part" file.
      const unfinished = join(folder, `${version}.part`);
      await writeFile(unfinished, bytes);
      await rename(unfinished, join(folder, version));
      return version;
    },
    read: (version) => readFile(join(folder, version)),
    // With `force`, removing a version that is already gone is no error, as in memory.
    remove: (version) => rm(join(folder, version), { force: true }),
  };
};

const objectsInMemory = (): ObjectFiles => {
  const kept = new Map<string, Uint8Array<ArrayBuffer>>();
  return {
    write: async (bytes) => {
      const version = randomUUID();
      kept.set(version, bytes);
      return version;
    },
    read: async (version) => {
      const bytes = kept.get(version);
      if (!bytes) throw new Error(`No object ${version}`);
      return bytes;
    },
    remove: async (version) => void kept.delete(version),
  };
};
