import { pageStorage } from "#engine/shared/page-storage.ts";
import { type PlainObject, plainObjectFrom } from "#engine/shared/plain-data.ts";

type Engine = "codex" | "claude";

const keyOf = (engine: Engine): string => `mossferry.agent-defaults:${engine}`;

/** With which settings new sessions of an agent begin on this device. Whoever reads a field checks it. */
export const readAgentDefaults = (engine: Engine): PlainObject =>
  plainObjectFrom(pageStorage.getItem(keyOf(engine)) ?? "") ?? {};

/** Fields that are not named here stay as they are. */
export const saveAgentDefaults = (engine: Engine, changes: PlainObject): void =>
  pageStorage.setItem(keyOf(engine), JSON.stringify({ ...readAgentDefaults(engine), ...changes }));
