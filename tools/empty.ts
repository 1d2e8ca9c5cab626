import { rmSync } from "node:fs";
import { dataFolder } from "./data-folder.ts";

rmSync(dataFolder, { recursive: true, force: true });
console.log("The emulated backend and phones are empty again. Reload open pages.");
