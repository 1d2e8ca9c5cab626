import { ownField, type PlainObject, plainObjectFrom } from "#engine/shared/plain-data.ts";
import { type MergedSetting, mergedSettingTime } from "./merged-setting.ts";

/** By card id. A card whose flag was taken off stays listed, so that other devices learn of it. */
export type FlaggedCards = Readonly<Record<string, boolean>>;

/**
 * Merges the flags of two devices card by card. A single flag has no time: where both know a card, the map that was changed
 * later holds.
 */
export const mergeFlagSetting = (
  local: unknown,
  remote: unknown,
  localUpdatedAt: number,
  remoteUpdatedAt: number,
): MergedSetting<FlaggedCards> => {
  const mine = readFlags(local);
  const theirs = readFlags(remote);
  const value = localUpdatedAt > remoteUpdatedAt ? overlaid(mine, theirs) : overlaid(theirs, mine);
  const changed = !holdsAll(mine, value);
  const upload = !holdsAll(theirs, value);
  return {
    value: changed ? value : mine,
    upload,
    updatedAt: mergedSettingTime(upload, changed, localUpdatedAt, remoteUpdatedAt),
  };
};

/** The value itself, unless it holds anything but flags. */
export const readFlags = (value: unknown): FlaggedCards => {
  const found = plainObjectFrom(value) ?? {};
  return isFlagMap(found) ? found : Object.fromEntries(Object.entries(found).filter(isFlag));
};

const isFlagMap = (map: PlainObject): map is FlaggedCards => Object.entries(map).every(isFlag);

const isFlag = (entry: [string, unknown]): entry is [string, boolean] => typeof entry[1] === "boolean";

const overlaid = (later: FlaggedCards, earlier: FlaggedCards): FlaggedCards => ({ ...earlier, ...later });

const holdsAll = (flags: FlaggedCards, merged: FlaggedCards): boolean =>
  Object.entries(merged).every(([nodeId, flagged]) => ownField(flags, nodeId) === flagged);
