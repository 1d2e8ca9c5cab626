import { mkdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";

export class FolderInUseError extends Error {
  constructor(folder: string, owner: number) {
    super(`${folder} is in use by process ${owner}`);
  }
}

/** Keeps other processes off the folder until the returned function is called, or this process has ended in any way. */
export const lockFolder = (folder: string): (() => void) => {
  mkdirSync(folder, { recursive: true });
  const file = join(folder, "running.pid");
  for (;;) {
    try {
      writeFileSync(file, String(process.pid), { flag: "wx" });
      return () => rmSync(file, { force: true });
    } catch (error) {
      if (codeOf(error) !== "EEXIST") throw error;
    }
    const owner = ownerIn(file);
    if (owner !== null && isRunning(owner)) throw new FolderInUseError(folder, owner);
    rmSync(file, { force: true });
  }
};

/** Null when the owner has left in the meantime. */
const ownerIn = (file: string): number | null => {
  try {
    return Number(readFileSync(file, "utf8"));
  } catch {
    return null;
  }
};

/** A number of our own was left by an earlier process: in a container each start may get the same. */
const isRunning = (processId: number): boolean => {
  if (processId === process.pid) return false;
  try {
    process.kill(processId, 0);
    return true;
  } catch (error) {
    return codeOf(error) === "EPERM";
  }
};

const codeOf = (error: unknown): unknown => (error instanceof Error && "code" in error ? error.code : undefined);
