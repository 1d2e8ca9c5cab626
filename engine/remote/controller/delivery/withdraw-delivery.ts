import { remoteFailures } from "#engine/language/failures/remote-failures.ts";
import { createError } from "#engine/shared/failures.ts";
import type { RemoteCommandRow } from "../../relay/command-row.ts";
import type { ControllerState } from "../controller-state.ts";
import type { DeliveryRecord } from "./delivery-records.ts";
import type { PendingCommand } from "./pending-commands.ts";

/** Takes the delivery's command back, if its computer has not begun with it. Whoever asks again gets the same answer. */
export const withdrawDelivery = async (state: ControllerState, delivery: DeliveryRecord): Promise<RemoteCommandRow> => {
  const { command } = delivery;
  if (!command) throw createError(remoteFailures.deliveryCancelled);
  delivery.withdrawal ??= withdraw(state, command).catch((error) => {
    delivery.withdrawal = null;
    throw error;
  });
  return await delivery.withdrawal;
};

const withdraw = async (state: ControllerState, { owner, command }: PendingCommand): Promise<RemoteCommandRow> => {
  await state.user.requireSame(owner);
  return await state.relay.withdraw(command.id, command.epoch);
};
