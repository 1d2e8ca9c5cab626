import { useLayoutEffect } from "react";
import type { Unsubscribe } from "#engine/shared/unsubscribe.ts";
import { type GuidePrefill, onInterfaceEvent } from "#ui/shared/interface-events.ts";
import { currentDraftKey } from "#ui/store/account/attachment-drafts.ts";
import type { AppState } from "#ui/store/app-state.ts";
import { appStore } from "#ui/store/app-store.ts";
import { storeSession } from "#ui/store/store-session.ts";
import { updateModel } from "../chat/chat-settings.ts";
import { chatStore } from "../chat/chat-store.ts";
import { offeredProviders } from "../chat/model-choice.ts";
import { draftStore } from "../draft/draft-store.ts";
import { draftText, setDraftText } from "../draft/drafts.ts";
import { cheapestManagedModel } from "./cheapest-model.ts";
import { guideFirstPrompt, guidePrefillPrompt } from "./guide-prompts.ts";

/** Shows nothing. While it is there, the chat is that of the guide for newcomers. */
export const GuidedChat = () => {
  useLayoutEffect(guideChat, []);
  return null;
};

/** Drafts of its own, a model that costs little, and a question to begin with, until the returned function is called. */
const guideChat = (): Unsubscribe => {
  const takeDraftsBack = putDraftsAside();
  chatStore.setState({ guided: true });

  let filledAt: number | null = null;
  let hasModel = false;
  const beginCanvas = ({ currentCanvasId, composerResetTick, providers }: AppState): void => {
    if (currentCanvasId !== null) return;
    const model = hasModel ? null : cheapestManagedModel(offeredProviders(providers));
    if (model) {
      hasModel = true;
      chatStore.setState({ model });
    }
    if (composerResetTick === filledAt) return;
    filledAt = composerResetTick;
    fillBlankDraft(guideFirstPrompt());
  };
  beginCanvas(appStore.getState());
  const stopFollowing = appStore.subscribe(beginCanvas);

  const served = new Set<string>();
  const stopListening = onInterfaceEvent("mossferry:guide-prefill", ({ canvasId, nodeId, step }: GuidePrefill) => {
    const { currentCanvasId, selectedNodeId, nodes } = appStore.getState();
    // Once, until another message has gone out: one that fails must not be typed anew.
    const key = `${canvasId}/${nodeId}/${step}/${nodes.size}`;
    if (canvasId !== currentCanvasId || nodeId !== selectedNodeId || served.has(key)) return;
    served.add(key);
    fillBlankDraft(guidePrefillPrompt(step));
  });

  return () => {
    stopFollowing();
    stopListening();
    chatStore.setState({ guided: false });
    takeDraftsBack();
    updateModel(appStore.getState());
  };
};

const putDraftsAside = (): (() => void) => {
  const session = storeSession();
  const { drafts } = draftStore.getState();
  draftStore.setState({ drafts: new Map() });
  return () => {
    // Another account must not find them.
    if (!session.ended) draftStore.setState({ drafts });
  };
};

const fillBlankDraft = (text: string): void => {
  const key = currentDraftKey(appStore.getState());
  if (!draftText(key).trim()) setDraftText(key, text);
};
