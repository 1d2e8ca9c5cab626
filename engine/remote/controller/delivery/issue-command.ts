import { beginsTurn, type RemoteCommand } from "../../commands/envelope.ts";
import { validateRemoteCommand } from "../../commands/validate-command.ts";
import { isOpen, type RemoteCommandRow } from "../../relay/command-row.ts";
import { accountChanged } from "../../relay/relay-errors.ts";
import type { ControllerState } from "../controller-state.ts";
import { type DeliveryOptions, deliver } from "./deliver-command.ts";
import type { CommandInput, PendingCommand } from "./pending-commands.ts";
import { correctExpired } from "./snapshot-watch.ts";
import { forgetMessage, keepMessage } from "./unfinished-messages.ts";

/**
 * Does what the user asked for, once. Asked again for the same before it is known what came of the first time, it sends
 * the first command again and makes no other; `prepare` makes a new one.
 */
export const issueCommand = async (
  state: ControllerState,
  input: CommandInput,
  prepare: () => Promise<RemoteCommand>,
  options: DeliveryOptions,
): Promise<RemoteCommandRow> => {
  const { delivery } = options;
  let pending = await findEarlier(state, input);
  if (!pending) {
    const command = validateRemoteCommand(await prepare());
    await makeWay(state, input);
    await state.user.requireSame(input.owner, accountChanged);
    delivery?.signal.throwIfAborted();
    // Somebody may have asked for the same meanwhile.
    pending = state.pending.find(input) ?? state.pending.add({ ...input, command, begunAt: state.now() });
  }
  delivery?.signal.throwIfAborted();
  if (delivery) {
    const earlier = state.deliveries.assign(delivery, pending);
    // From here on it may run: whoever starts the app next must know of it.
    await keepMessage(state, delivery);
    for (const other of earlier) void forgetMessage(state, other);
  }
  return await deliver(state, pending, options);
};

/** The command that the same input has begun, unless it has ended with nothing done. */
const findEarlier = async (state: ControllerState, input: CommandInput): Promise<PendingCommand | undefined> => {
  const earlier = state.pending.find(input);
  if (!earlier || state.pending.isFollowed(earlier)) return earlier;
  if (isOutdated(state, earlier)) {
    state.pending.drop(earlier);
    return undefined;
  }
  const row = await state.relay.command(earlier.command.id).catch(() => undefined);
  // If the relay does not say now, it will when the command is sent again.
  if (row === undefined) return earlier;
  const mayRun = row
    ? isOpen(row) || (await correctExpired(state, earlier, row)).state === "succeeded"
    : !(await hasRestarted(state, earlier));
  if (mayRun) return earlier;
  state.pending.drop(earlier);
  return undefined;
};

/** A file that was handed over may have changed since. */
const isOutdated = ({ now }: ControllerState, { command, begunAt }: PendingCommand): boolean =>
  command.action === "transfer" && now() - begunAt > transferLifeMs;

const transferLifeMs = 300_000;

/** Then no computer takes the command any more, should it still arrive. */
const hasRestarted = async ({ devices }: ControllerState, { command }: PendingCommand): Promise<boolean> =>
  (await devices.read(0)).some(({ id, epoch }) => id === command.deviceId && epoch !== command.epoch);

/** Of each key, one input may be under way. Of earlier ones that nobody saw end, the relay tells whether they still are. */
const makeWay = async (state: ControllerState, input: CommandInput): Promise<void> => {
  for (const rival of state.pending.rivals(input)) {
    const { id, epoch } = rival.command;
    if (state.pending.isFollowed(rival)) throw new Error(unconfirmed);
    // One that never arrived must not do so later on.
    const row = (await state.relay.command(id)) ?? (await state.relay.withdraw(id, epoch));
    if (isOpen(row)) throw new Error(unconfirmed);
    const hasRun = (await correctExpired(state, rival, row)).state === "succeeded";
    // Of a message that has become a card, its sender is yet to be told. Anything else said again later is said anew.
    if (hasRun && beginsTurn(rival.command)) state.pending.markRun(rival);
    else state.pending.drop(rival);
  }
};

const unconfirmed = "上一条指令结果未确认，请先重试原内容 / Retry the original input to confirm its delivery";
