import { IndexedDbStateStorage } from "#engine/store/storage/indexeddb-state-storage.ts";
import { StoreWorkload } from "./workload.ts";

/** The page that the benchmark opens in a browser and steers from outside. */
let databases = 0;
const workload = new StoreWorkload(() => {
  databases += 1;
  return IndexedDbStateStorage.open(`workspace-${databases}`);
});

Object.assign(globalThis, { workload });
