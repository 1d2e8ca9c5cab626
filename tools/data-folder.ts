import { fileURLToPath } from "node:url";
import { claimFolder, FolderInUseError } from "#emulators/backend/database/claim-folder.ts";

/** Where the emulators keep what must survive a restart. */
export const dataFolder = process.env.MOSSFERRY_DATA || fileURLToPath(new URL("../.data", import.meta.url));

/** Keeps the folder for this process. If another one has it, this one ends with the advice. */
export const claimDataFolder = (advice: string): void => {
  try {
    process.on("exit", claimFolder(dataFolder));
  } catch (error) {
    if (!(error instanceof FolderInUseError)) throw error;
    console.error(advice);
    process.exit(1);
  }
};
