import { remoteFailures } from "#engine/language/failures/remote-failures.ts";
import { createError } from "#engine/shared/failures.ts";
import { newId } from "#engine/shared/identifiers.ts";
import type { RemoteCommand } from "../commands/envelope.ts";
import type { RemoteDevice } from "../devices/device-records.ts";
import { isAgentReady } from "../devices/resolve-card.ts";
import type { RemoteCommandRow } from "../relay/command-row.ts";
import { type AgentMessage, firstMessageFields } from "./agent-message.ts";
import type { ControllerState } from "./controller-state.ts";
import { type AskedCommand, requireAbilities } from "./delivery/capabilities.ts";
import { uploadFiles } from "./delivery/card-command.ts";
import type { DeliveryRecord } from "./delivery/delivery-records.ts";
import { issueCommand } from "./delivery/issue-command.ts";

/** Begins a session of an agent on the computer that the user chose. */
export const startSession = async (
  state: ControllerState,
  message: AgentMessage,
  delivery: DeliveryRecord,
  owner: string,
): Promise<RemoteCommandRow> => {
  const { canvasId, execution, attachments = [], codebaseIds = [] } = message;
  const target = execution?.remoteTarget;
  if (!execution || !target) throw createError(remoteFailures.noComputer);
  if (codebaseIds.length > 0) throw createError(remoteFailures.noDirectory);

  const fields = firstMessageFields(message, target.directory);
  const engine = execution.type;
  const prepare = async (): Promise<RemoteCommand> => {
    const devices = await state.devices.read(750);
    await state.user.requireSame(owner);
    const device = devices.find(({ id, epoch }) => id === target.deviceId && epoch === target.epoch);
    requireStart(device, { action: "start", engine, fields, attachmentKinds: attachments.map(({ kind }) => kind) });
    const uploaded = await uploadFiles(state, attachments, owner, { delivery });
    await state.user.requireSame(owner);
    delivery.signal.throwIfAborted();
    await state.publishCanvas(canvasId);
    return {
      ...fields,
      attachments: uploaded,
      id: newId(),
      deviceId: target.deviceId,
      epoch: target.epoch,
      canvasId,
      nodeId: null,
      action: "start",
      engine: engine === "codex" ? undefined : engine,
    };
  };
  // Without the run of the computer's app: it may have restarted since the first attempt.
  const signature = JSON.stringify([fields, engine, target.deviceId, attachments.map(({ id }) => id)]);
  return await issueCommand(state, { owner, key: `${canvasId}:start`, signature }, prepare, { delivery });
};

const requireStart = (device: RemoteDevice | undefined, command: AskedCommand): void => {
  const isReady = device !== undefined && isAgentReady(device, command.engine);
  if (!device?.snapshot.canStart || !isReady) throw createError(remoteFailures.computerUnavailable);
  requireAbilities(command, { snapshot: device.snapshot, isReady });
};
