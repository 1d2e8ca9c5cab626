import { rmSync } from "node:fs";
import { dataFolder, isDataFolderInUse } from "./data-folder.ts";

if (isDataFolderInUse()) {
  console.error("Mossferry is running here. Stop it first, then empty it.");
  process.exit(1);
}
rmSync(dataFolder, { recursive: true, force: true });
console.log("The emulated backend and phones are empty again.");
