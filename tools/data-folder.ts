import { mkdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { fileURLToPath } from "node:url";

/** Where the emulators keep what must survive a restart. */
export const dataFolder = process.env.MOSSFERRY_DATA || fileURLToPath(new URL("../.data", import.meta.url));

const ownerFile = `${dataFolder}/in-use`;

/** Two processes over one database would ruin it. Answers a function that gives the folder back. */
export const claimDataFolder = (): (() => void) => {
  if (isDataFolderInUse())
    throw new Error(`Another Mossferry on this machine uses ${dataFolder}: stop that one first.`);
  mkdirSync(dataFolder, { recursive: true });
  writeFileSync(ownerFile, String(process.pid));
  return () => rmSync(ownerFile, { force: true });
};

export const isDataFolderInUse = (): boolean => {
  try {
    const owner = Number(readFileSync(ownerFile, "utf8"));
    // Signal 0 only asks whether the process is there.
    return owner > 0 && owner !== process.pid && process.kill(owner, 0);
  } catch {
    return false;
  }
};
