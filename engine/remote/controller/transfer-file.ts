import { remoteFailures } from "#engine/language/failures/remote-failures.ts";
import { AccountChangedError } from "#engine/shared/errors.ts";
import type { DeliveryProgress } from "#engine/shared/event-hub.ts";
import { createError } from "#engine/shared/failures.ts";
import type { TransferredFile } from "../commands/command-result.ts";
import type { ControllerState } from "./controller-state.ts";
import { command } from "./delivery/card-command.ts";

/** Has the card's computer put one of its files into the cloud. Of each file, one transfer runs at a time. */
export const transferFile = async (
  state: ControllerState,
  nodeId: string,
  path: string,
  onProgress?: (progress: DeliveryProgress) => void,
): Promise<TransferredFile> => {
  const owner = await state.user.id();
  const key = JSON.stringify([owner, nodeId, path]);
  const transfer = async (): Promise<TransferredFile> => {
    if (owner === null) throw new AccountChangedError();
    await state.user.requireSame(owner);
    const asked = { owner, nodeId, action: "transfer", fields: { source: path } } as const;
    const { result } = await command(state, asked, { onProgress });
    if (!result.file) throw createError(remoteFailures.noFile);
    onProgress?.({ phase: "preparing", percent: 100 });
    return result.file;
  };
  const running = (state.transfers.get(key) ?? Promise.resolve()).then(transfer, transfer);
  state.transfers.set(key, running);
  try {
    return await running;
  } finally {
    if (state.transfers.get(key) === running) state.transfers.delete(key);
  }
};
