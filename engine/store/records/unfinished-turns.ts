import type { Node } from "./workspace-state.ts";

/** What a card says whose turn had not ended when the app was closed. */
export const interruptedTurnError = "生成被应用退出中断";

/**
 * The later version of a card holds, except that a finished answer outlives every copy of its unfinished turn, and that
 * nobody knows a turn better than the device on which it runs. What holds against a later version takes a time at which it
 * wins everywhere.
 */
export const chooseCard = (local: Node, remote: Node, runsHere = false): Node => {
  const [earlier, later] = local.updatedAt > remote.updatedAt ? [remote, local] : [local, remote];
  if (earlier.status === "done" && isUnfinishedTurn(later)) return { ...earlier, updatedAt: later.updatedAt + 1 };
  if (runsHere && local.status === "streaming" && later === remote && isInterrupted(remote)) {
    const { status, error, assistantMessage, usage, sources } = local;
    return { ...remote, status, error, assistantMessage, usage, sources, updatedAt: remote.updatedAt + 1 };
  }
  return later;
};

/**
 * Whether a card, or its row in the cloud, must never replace a finished one, whatever the times. That the app was closed
 * during a turn says nothing about it: the turn may run on another device.
 */
export const isUnfinishedTurn = ({ status, error }: { readonly status: unknown; readonly error: unknown }): boolean =>
  status === "streaming" || isInterrupted({ status, error });

/** Another device sets this mark when it starts, on every turn that it does not know to have ended. */
const isInterrupted = ({ status, error }: { readonly status: unknown; readonly error: unknown }): boolean =>
  status === "error" && error === interruptedTurnError;
