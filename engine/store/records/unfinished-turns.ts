import type { Node } from "./workspace-state.ts";

/** What a card says whose turn had not ended when the app was closed. */
export const interruptedTurnError = "生成被应用退出中断";

/**
 * The later version of a card holds, except that a finished answer outlives every copy of its unfinished turn. It then
 * takes a time at which it wins everywhere.
 */
export const chooseCard = (local: Node, remote: Node): Node => {
  const [earlier, later] = local.updatedAt > remote.updatedAt ? [remote, local] : [local, remote];
  return earlier.status === "done" && isUnfinishedTurn(later) ? { ...earlier, updatedAt: later.updatedAt + 1 } : later;
};

/**
 * Whether a card, or its row in the cloud, must never replace a finished one, whatever the times. That the app was closed
 * during a turn says nothing about it: the turn may run on another device.
 */
export const isUnfinishedTurn = ({ status, error }: { readonly status: unknown; readonly error: unknown }): boolean =>
  status === "streaming" || (status === "error" && error === interruptedTurnError);
