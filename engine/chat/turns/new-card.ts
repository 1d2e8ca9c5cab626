/*
 * Turns a send request into a stored card and the data that the running turn needs. The checks,
 * the provider lookup and the preparation of the model come before storeCard writes anything, so a
 * refusal there needs no undoing. Only then are codebases attached, picked files stored and the
 * card created, in that order; a failure on the way undoes the first two before the error goes on.
 */
import { turnFailures } from "#engine/language/failures/turn-failures.ts";
import { workspaceFailures } from "#engine/language/failures/workspace-failures.ts";
import { isEffortLevel, isReasoningOn } from "#engine/models/effort/effort-levels.ts";
import { createError, failureText } from "#engine/shared/failures.ts";
import type { StoredAttachment } from "#engine/store/records/attachment-record.ts";
import type { ChatServices } from "./chat-services.ts";
import type { SentMessage } from "./running-turn.ts";
import type { ChatSendRequest } from "./send-request.ts";
import type { ChatTurnTrace } from "./trace/chat-trace.ts";

export const awaitingDeletionMessage = failureText(workspaceFailures.awaitingDeletion);

/** Checks a message and puts its card on the canvas. A message that is refused leaves nothing behind. */
export const createCard = async (
  request: ChatSendRequest,
  services: ChatServices,
  trace: ChatTurnTrace,
  isAwaitingDeletion: (nodeId: string) => Promise<boolean>,
): Promise<SentMessage> => {
  const { canvasId, parentId, providerId, reasoningEffort, codebaseIds = [] } = request;
  const { repo, codebases } = services;
  // No effort at all is fine: storeCard then decides on thinking by thinkingEnabled alone.
  if (reasoningEffort !== undefined && !isEffortLevel(reasoningEffort)) throw createError(turnFailures.effortInvalid);
  // Blank text passes when at least one file is attached; an empty list of attachments counts as
  // none.
  if (!request.content.trim() && !request.attachments?.length) throw createError(turnFailures.nothingToSend);
  if (!request.model.trim()) throw createError(turnFailures.modelMissing);

  trace.mark("provider_start");
  const provider = await repo.getProviderConfig(providerId, () => trace.mark("provider_queue_ready"));
  trace.mark("provider_config_ready");
  if (!provider) throw createError(turnFailures.providerUnavailable);
  await codebases?.validateWorkspaceIds(codebaseIds);
  if (parentId) {
    const parent = await repo.getNode(parentId);
    // A parent that does not exist has no canvas id, so it is refused just like one on another
    // canvas.
    if (parent?.canvasId !== canvasId) throw createError(workspaceFailures.parentMissing);
    if (await isAwaitingDeletion(parentId)) throw new Error(awaitingDeletionMessage);
  }
  services.models.prepare(provider);
  const stored = await storeCard(request, services, trace);
  return {
    ...stored,
    provider,
    webSearch: request.webSearch === true,
    allowsMedia: request.responseMediaEnabled === true,
    reasoningEffort,
    needsCodebases: codebaseIds.length > 0,
  };
};

const storeCard = async (
  request: ChatSendRequest,
  { repo, attachments, codebases }: ChatServices,
  trace: ChatTurnTrace,
): Promise<Pick<SentMessage, "card" | "replaceableTitle">> => {
  const { canvasId, codebaseIds = [], attachments: picked = [], reasoningEffort } = request;
  let newCodebases: readonly string[] = [];
  let files: readonly StoredAttachment[] = [];
  try {
    // The rollback gets the list that attachToCanvas returns, not all the requested ids.
    if (codebases && codebaseIds.length > 0) newCodebases = await codebases.attachToCanvas(canvasId, codebaseIds);
    trace.mark("attachment_store_start");
    if (picked.length > 0) files = await attachments.storePicked(picked);
    trace.mark("node_create_start");
    // Asked for at once: of two messages to a new canvas, only the first finds it empty.
    const [isFirst, title, card] = await Promise.all([
      repo.isCanvasEmpty(canvasId),
      repo.getPendingAutoCanvasName(canvasId),
      repo.createNode({
        canvasId,
        parentId: request.parentId,
        userMessage: request.content,
        model: request.model,
        providerId: request.providerId,
        thinkingEnabled: reasoningEffort ? isReasoningOn(reasoningEffort) : request.thinkingEnabled === true,
        attachments: files,
      }),
    ]);
    trace.mark("node_created", { nodeId: card.id });
    // Only the first message on a canvas carries the pending name; later ones get null.
    return { card, replaceableTitle: isFirst ? title : null };
  } catch (error) {
    // Each list is still empty if its step did not finish. With allSettled, a failed cleanup
    // neither stops the other one nor hides the first error, which is what the caller gets.
    await Promise.allSettled([codebases?.rollbackCanvasAttach(canvasId, newCodebases), attachments.remove(files)]);
    throw error;
  }
};
