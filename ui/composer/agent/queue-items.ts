import type { PendingInput } from "#engine/remote/devices/device-records.ts";

import type { LiveInputEngine } from "./live-input/live-input.ts";

/** A message sent from here during a turn, for as long as the call runs. */
export interface InputOnItsWay extends Pick<PendingInput, "id" | "text" | "mode"> {
  readonly imageNames: readonly string[];
}

/** What waits on the computer or is going to run there, and after that what it does not know of yet. */
export const composerQueueItems = (
  listed: readonly PendingInput[],
  onTheirWay: readonly InputOnItsWay[],
  { listsBegunInputs = false }: Pick<LiveInputEngine, "listsBegunInputs"> = {},
): readonly PendingInput[] => {
  const known = new Set(listed.map(({ id }) => id));
  const hasBegun = ({ mode, status }: PendingInput): boolean =>
    listsBegunInputs && mode !== "steer" && status !== "queued" && status !== "failed";
  const unknown = onTheirWay.filter(({ id }) => !known.has(id));
  return [
    ...listed.filter((item) => !hasBegun(item)),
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
