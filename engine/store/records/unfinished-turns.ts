import { claudeCodeProviderId, codexAgentProviderId } from "#engine/shared/identifiers.ts";
import type { Node } from "./workspace-state.ts";

/** What a card says whose turn had not ended when the app was closed. */
export const interruptedTurnError = "生成被应用退出中断";

/**
 * The later version of a card holds, except that a finished answer outlives a turn that did not end so. It then takes a
 * time at which it wins everywhere, and, where the card was moved while the answer was written, its new place.
 */
export const chooseCard = (local: Node, remote: Node): Node => {
  const [earlier, later] = local.updatedAt > remote.updatedAt ? [remote, local] : [local, remote];
  if (earlier.status !== "done" || !yieldsToFinishedTurn(later.status, later.providerId)) return later;
  const { position, size } = later.status === "streaming" ? later : earlier;
  return { ...earlier, position, size, updatedAt: later.updatedAt + 1 };
};

/**
 * Whether a card must never stand against a finished one, whatever the times: not in a merge, and not when it is uploaded.
 * A turn with a model runs on one device alone, and what others make of their copy is a guess: an app that starts marks
 * it as interrupted, an undone deletion brings it back as cancelled. Agents may end a turn more than once.
 */
export const yieldsToFinishedTurn = (status: string, providerId: string): boolean =>
  status === "streaming" || (status !== "done" && !isAgentProvider(providerId));

/** Turns of agents run on other computers, and do not end with the app. */
export const isAgentProvider = (providerId: string): boolean =>
  providerId === codexAgentProviderId || providerId === claudeCodeProviderId;
