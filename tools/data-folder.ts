import { fileURLToPath } from "node:url";

/** Where the emulators keep what must survive a restart. */
export const dataFolder = process.env.MOSSFERRY_DATA || fileURLToPath(new URL("../.data", import.meta.url));
