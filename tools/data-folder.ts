import { fileURLToPath } from "node:url";
import { FolderInUseError, lockFolder } from "#emulators/backend/database/lock-folder.ts";

/** Where the emulators keep what must survive a restart. */
export const dataFolder = process.env.MOSSFERRY_DATA || fileURLToPath(new URL("../.data", import.meta.url));

/** Keeps the folder for this process. If another one has it, this one ends with the advice. */
export const lockDataFolder = (advice: string): void => {
  try {
    process.on("exit", lockFolder(dataFolder));
  } catch (error) {
    if (!(error instanceof FolderInUseError)) throw error;
    console.error(advice);
    process.exit(1);
  }
};
