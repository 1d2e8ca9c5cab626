import type { PendingAttachment } from "#engine/host/api/data/attachment-api.ts";
import type { AppState } from "../app-state.ts";
import { appStore } from "../app-store.ts";
import { withEntry, withoutEntry } from "../immutable-updates.ts";

type Drafts = AppState["pendingAttachmentDrafts"];

const none: readonly PendingAttachment[] = [];

/** Names a message that is being written by where it will go. */
export const draftKey = (canvasId: string | null, parentId: string | null): string =>
  JSON.stringify([canvasId, canvasId === null ? null : parentId]);

/** Names the message that is written below the selected card. It stays the same when the view goes on by itself. */
export const currentDraftKey = (state: AppState): string => {
  const place = placeOfDraft(state);
  return state.draftKeys.get(place) ?? place;
};

/** What was begun below a message on its way stays with the card that comes of it. */
export const placeOfDraft = ({ currentCanvasId, selectedNodeId, nodes }: AppState): string =>
  draftKey(currentCanvasId, nodes.get(selectedNodeId ?? "")?.delivery?.clientId ?? selectedNodeId);

export const pendingAttachmentsFor = (state: AppState, key = currentDraftKey(state)): readonly PendingAttachment[] =>
  state.pendingAttachmentDrafts.get(key) ?? none;

export const getPendingAttachments = (key?: string): readonly PendingAttachment[] =>
  pendingAttachmentsFor(appStore.getState(), key);

export const addPendingAttachments = (
  attachments: readonly PendingAttachment[],
  key = currentDraftKey(appStore.getState()),
): void =>
  appStore.setState(({ pendingAttachmentDrafts: drafts }) => ({
    pendingAttachmentDrafts: withDraft(drafts, key, [...(drafts.get(key) ?? none), ...attachments]),
  }));

/** Wherever it waits: its draft may have moved to a new canvas. */
export const removePendingAttachment = (attachmentId: string): void => {
  let drafts = appStore.getState().pendingAttachmentDrafts;
  for (const [key, attachments] of drafts) {
    const others = attachments.filter(({ id }) => id !== attachmentId);
    if (others.length < attachments.length) drafts = withDraft(drafts, key, others);
  }
  appStore.setState({ pendingAttachmentDrafts: drafts });
};

/** What was gathered for a canvas that was not there yet now belongs to this one. */
export const withNewCanvasDraftOn = (drafts: Drafts, canvasId: string): Drafts =>
  withDraft(
    withoutEntry(drafts, draftKey(null, null)),
    draftKey(canvasId, null),
    drafts.get(draftKey(null, null)) ?? none,
  );

const withDraft = (drafts: Drafts, key: string, attachments: readonly PendingAttachment[]): Drafts =>
  attachments.length > 0 ? withEntry(drafts, key, attachments) : withoutEntry(drafts, key);
