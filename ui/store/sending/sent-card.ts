import { newId } from "#engine/shared/identifiers.ts";
import type { Card, CardDelivery } from "../app-state.ts";
import type { MessageRequest } from "./send-types.ts";

/** The card of a message, before anything is known of its answer. */
export const sentCard = (nodeId: string, { attachments = [], ...request }: MessageRequest): Card => ({
  id: nodeId,
  canvasId: request.canvasId,
  parentId: request.parentId,
  userMessage: request.content,
  assistantMessage: "",
  reasoningMessage: "",
  thinkingEnabled: request.thinkingEnabled === true,
  providerId: request.providerId,
  model: request.model,
  status: "streaming",
  error: null,
  usage: null,
  position: null,
  size: null,
  attachments: attachments.map(({ id, name, mediaType, kind, size }) => ({
    id,
    name,
    mediaType,
    size,
    // Cards know no other kind of plain files. Those for an agent become a part of the message on its computer.
    kind: kind === "file" ? "text" : kind,
  })),
  sources: [],
  historyImported: false,
  createdAt: Date.now(),
});

interface Begun extends Pick<CardDelivery, "startedAt" | "progress"> {
  readonly id: string;
}

/**
 * Stands for a message until its computer has confirmed it, under an id by which the engine knows the delivery. Its progress
 * is said from the start: a message that fails before anything was heard of it has not left.
 */
export const deliveryPlaceholder = (
  request: MessageRequest,
  { id, startedAt, progress }: Begun = {
    id: `delivery:${newId()}`,
    startedAt: Date.now(),
    progress: { phase: "preparing" },
  },
): Card => {
  const remoteTarget = request.execution?.remoteTarget;
  return {
    ...sentCard(id, request),
    createdAt: startedAt,
    delivery: { state: "sending", startedAt, progress, ...(remoteTarget && { remoteTarget }) },
  };
};

export const isPlaceholder = ({ id }: Pick<Card, "id">): boolean => id.startsWith("delivery:");

/** The card that the computer has made of the message. Drafts that were begun under the placeholder stay with it. */
export const confirmedCard = (placeholder: Card, nodeId: string): Card => ({
  ...placeholder,
  id: nodeId,
  delivery: {
    clientId: placeholder.id,
    state: "sent",
    startedAt: placeholder.delivery?.startedAt ?? placeholder.createdAt,
    finishedAt: Date.now(),
  },
});
