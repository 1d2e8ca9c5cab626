/*
 * Deletes the emulators' whole data folder, but only after taking its lock.
 */
import { rmSync } from "node:fs";
import { dataFolder, lockDataFolder } from "./data-folder.ts";

lockDataFolder("Mossferry is running here. Stop it first, then empty it.");
rmSync(dataFolder, { recursive: true, force: true });
console.log("The emulated backend and phones are empty again.");
