import type { PendingInput } from "#engine/remote/devices/device-records.ts";

/** A message sent from here during a turn, for as long as the call runs. */
export interface InputOnItsWay extends Pick<PendingInput, "id" | "text" | "mode"> {
  readonly imageNames: readonly string[];
}

/** What waits on the computer or is going to run there, and after that what it does not know of yet. */
export const composerQueueItems = (
  listed: readonly PendingInput[],
  onTheirWay: readonly InputOnItsWay[],
): readonly PendingInput[] => {
  const known = new Set(listed.map(({ id }) => id));
  const waiting = listed.filter(({ mode, status }) => status === "queued" || status === "failed" || mode === "steer");
  const unknown = onTheirWay.filter(({ id }) => !known.has(id));
  return [
    ...waiting,
    ...unknown.map(
      ({ id, text, mode, imageNames }): PendingInput => ({
        id,
        mode,
        status: "queued",
        text: [text, ...imageNames].filter(Boolean).join(" · "),
      }),
    ),
  ];
};
