import { AccountChangedError } from "#engine/shared/errors.ts";
import type { StopStatus } from "../commands/command-result.ts";
import { accountChanged, RemoteAgentConnectionError } from "../relay/relay-errors.ts";
import type { AgentCard } from "./agent-services.ts";
import type { ControllerState } from "./controller-state.ts";
import { command } from "./delivery/card-command.ts";
import { endOfTurn } from "./delivery/snapshot-watch.ts";
import { readNode } from "./find-card.ts";

const confirmationLimitMs = 20_000;
const secondStopAfterMs = 3_000;
const lookEveryMs = 500;

/** Stops the running turn of a card. Resolves once its computer says that the turn has ended, and how. */
export const cancel = async (state: ControllerState, nodeId: string): Promise<{ readonly status: StopStatus }> => {
  const owner = await state.user.id();
  const card = await readNode(state, nodeId);
  if (!card) throw new Error("找不到此卡片 / Card not found");
  if (card.status && card.status !== "streaming") return { status: card.status };
  try {
    const { result } = await command(state, { nodeId, action: "cancel" });
    return { status: result.stopStatus ?? (await confirmStop(state, card, owner)) };
  } catch (error) {
    throw stopUnconfirmed(error);
  }
};

export const stopUnconfirmed = (cause: unknown): Error =>
  new Error(
    "停止尚未确认，电脑可能仍在执行；请重试停止 / Stop unconfirmed; the computer may still be running. Retry Stop.",
    { cause },
  );

/** The computer took the stop without a word on the turn: its own report has to tell, if need be after a second stop. */
const confirmStop = async (state: ControllerState, card: AgentCard, owner: string | null): Promise<StopStatus> => {
  const startedAt = state.now();
  let isRepeated = false;
  for (;;) {
    if ((await state.user.id()) !== owner) throw new AccountChangedError(accountChanged);
    const status = await readEnd(state, card);
    if (status) {
      state.syncs.request(true);
      return status;
    }
    // Only after a look: the phone may have slept since the last one.
    const waitedMs = state.now() - startedAt;
    if (waitedMs >= confirmationLimitMs) throw new Error("等待电脑确认超时 / Timed out waiting for the computer");
    if (!isRepeated && waitedMs >= secondStopAfterMs) {
      isRepeated = true;
      const { result } = await command(state, { nodeId: card.id, action: "cancel" });
      if (result.stopStatus) return result.stopStatus;
    }
    await state.wait(lookEveryMs);
  }
};

const readEnd = async (state: ControllerState, { canvasId, id }: AgentCard): Promise<StopStatus | undefined> => {
  try {
    return endOfTurn(await state.devices.read(0), canvasId, id, state.now());
  } catch (error) {
    if (error instanceof RemoteAgentConnectionError) return undefined;
    throw error;
  }
};
