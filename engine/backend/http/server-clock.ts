let aheadMs = 0;

/** How far the backend's clock is ahead of this phone's, which its owner may have set by hand. 0 until an answer tells. */
export const serverClockAheadMs = (): number => aheadMs;

/** Each answer names the time at which it was given. */
export const learnServerTime = (date: string | null, now: number = Date.now()): void => {
  const time = Date.parse(date ?? "");
  if (Number.isFinite(time)) aheadMs = time - now;
};
