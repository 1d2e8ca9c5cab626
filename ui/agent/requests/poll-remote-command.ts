import type { RemoteCommandResult } from "#engine/remote/commands/command-result.ts";
import type { RemoteCommand } from "#engine/remote/commands/envelope.ts";
import type { RemoteDevice } from "#engine/remote/devices/device-records.ts";
import { type CommandState, isOpen } from "#engine/remote/relay/command-row.ts";
import { wait } from "#engine/shared/async.ts";
import { newId } from "#engine/shared/identifiers.ts";

/** What is asked. The rest of the command is filled in: without a canvas, the request's own id stands for one. */
export type ComputerRequest = Omit<RemoteCommand, AddressField> & Partial<Pick<RemoteCommand, "canvasId" | "nodeId">>;
type AddressField = "id" | "deviceId" | "epoch" | "canvasId" | "nodeId";

export interface RequestOptions<Answer> {
  /** Finds and parses the answer in what the computer returned. Undefined, as when it is missing, is a failure. */
  readonly readAnswer: (result: RemoteCommandResult) => Answer | undefined;
  /** Where the usual words do not do. */
  readonly texts?: RequestTexts;
  readonly limitMs?: number;
  /** Aborts when nobody waits any more. The computer may still do what it was asked. */
  readonly signal?: AbortSignal | undefined;
}

/** Why there is no answer, where the computer gives no reason. */
export interface RequestTexts {
  readonly timedOut: string;
  /** The computer's newer requests have pushed this one out of its list. */
  readonly unlisted: string;
  readonly failed: string;
}

export const usualTexts: RequestTexts = {
  timedOut: "读取超时，请确认执行电脑在线后重试 / Timed out; check that the execution computer is online and retry",
  unlisted: "资源请求已失效，请重试 / Resource request expired; retry",
  failed: "资源查询失败，请重试 / Resource query failed; retry",
};

const pollEveryMs = 750;

/** Asks a computer and waits for its answer. To ask again is another request, with an id of its own. */
export const pollRemoteCommand = async <Answer>(
  device: Pick<RemoteDevice, "id" | "epoch">,
  request: ComputerRequest,
  { readAnswer, texts = usualTexts, limitMs = 70_000, signal }: RequestOptions<Answer>,
): Promise<Answer> => {
  const id = newId();
  const deadline = performance.now() + limitMs;
  let row: CommandState = await api.remoteAgent.submit({
    canvasId: id,
    nodeId: null,
    ...request,
    id,
    deviceId: device.id,
    epoch: device.epoch,
  });
  while (isOpen(row)) {
    if (performance.now() >= deadline) throw new Error(texts.timedOut);
    await wait(pollEveryMs, signal);
    const listed = (await api.remoteAgent.commands(device.id, id)).find((other) => other.id === id);
    signal?.throwIfAborted();
    if (!listed) throw new Error(texts.unlisted);
    row = listed;
  }
  const answer = row.state === "succeeded" ? readAnswer(row.result) : undefined;
  if (answer === undefined) throw new Error(row.error || texts.failed);
  return answer;
};
