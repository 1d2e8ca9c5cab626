/** A synced setting after a pull, and what to record of it. */
export interface MergedSetting<Value> {
  /** The local value itself when the pull changed nothing in it. */
  readonly value: Value;
  /** The cloud's copy lacks something of `value`. */
  readonly upload: boolean;
  readonly updatedAt: number;
}

/** An upload must carry a later time than the row it replaces; without one the row's own time holds. */
export const mergedSettingTime = (
  upload: boolean,
  localChanged: boolean,
  localUpdatedAt: number,
  remoteUpdatedAt: number,
): number => {
  if (!upload) return remoteUpdatedAt;
  if (!localChanged && localUpdatedAt > remoteUpdatedAt) return localUpdatedAt;
  return Math.max(localUpdatedAt, remoteUpdatedAt) + 1;
};
