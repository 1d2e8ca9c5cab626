/*
 * Defines how the shared composer behaves for chats with a model: what may be sent, how a draft
 * becomes a message, and which attachments fit. On submit, `submitDraft` receives
 * `composeMessage`, which joins the draft with the options and codebases held in the stores.
 */
import { maxAttachmentTotalBytes } from "#engine/context/attachments/attachment-limits.ts";
import type { PickedAttachment } from "#engine/context/attachments/attachment-store.ts";
import type { PendingAttachment } from "#engine/host/api/data/attachment-api.ts";
import { appStore } from "#ui/store/app-store.ts";
import type { MessageToSend } from "#ui/store/sending/send-types.ts";
import { filterByLimits } from "../draft/attachment-rules.ts";
import type { ComposerMode, Draft } from "../draft/composer-mode.ts";
import { submitDraft } from "../draft/submit-draft.ts";
import { chatOptionsOf } from "./chat-settings.ts";
import { chatStore } from "./chat-store.ts";

/** Conversations with a model. */
export const chatMode: ComposerMode = {
  name: "chat",
  // One file meant for an agent blocks the whole draft; a draft without attachments passes.
  canSend: ({ attachments }) => attachments.every(isReadByModels),
  stores: [],
  submit: () => submitDraft(chatMode, composeMessage),
  attachmentRules: {
    forAgent: false,
    filter: (waiting, offered) => filterByLimits(waiting, offered, maxAttachmentTotalBytes),
  },
};

/**
 * The stores are read at the moment of the call, so the message carries the latest choices rather
 * than those of an earlier render.
 */
const composeMessage = ({ text, attachments }: Draft): MessageToSend | null => {
  const state = appStore.getState();
  const options = chatOptionsOf(state, chatStore.getState());
  // Without a usable model there is no message, and null says so.
  if (!options) return null;
  const { providerId, model, webSearch, responseMedia, effort } = options;
  return {
    content: text.trim(),
    providerId,
    model,
    attachments: attachments.filter(isReadByModels),
    codebases: state.pendingCodebases,
    webSearch,
    canvasWebSearch: webSearch,
    responseMediaEnabled: responseMedia,
    canvasResponseMedia: responseMedia,
    reasoningEffort: effort,
  };
};

/** Files of any other kind were picked for an agent, before the user turned to a model. */
const isReadByModels = (file: PendingAttachment): file is PickedAttachment => file.kind !== "file";
