import type { Card } from "../app-state.ts";
import { appStore, setBanner } from "../app-store.ts";
import { cleanErrorMessage } from "../error-text.ts";
import { storeSession } from "../store-session.ts";

/**
 * Changes the text of a card that is written by hand. The edits of one card are saved in their order. False when the text
 * could not be saved.
 */
export const updateManualNodeContent = async (nodeId: string, text: string): Promise<boolean> => {
  const session = storeSession();
  const card = appStore.getState().nodes.get(nodeId);
  if (card?.userMessage === text) return true;
  // Without a card, these are the last words typed before another canvas was opened.
  if (card) showText(card, text);

  const save = async (): Promise<boolean> => {
    if (session.ended) return true;
    try {
      const saved = await api.node.updateManualContent(nodeId, text);
      if (!session.ended) replaceText(nodeId, text, saved.userMessage);
      return true;
    } catch (error) {
      if (session.ended) return true;
      if (card) replaceText(nodeId, text, card.userMessage);
      setBanner(cleanErrorMessage(error));
      return false;
    }
  };
  const step = session.manualEditChains.get(nodeId)?.then(save) ?? save();
  session.manualEditChains.set(nodeId, step);
  await session.canvasLoadRequests.whileSaving(step);
  if (session.manualEditChains.get(nodeId) === step) session.manualEditChains.delete(nodeId);
  return step;
};

/** Unless the user has typed on. */
const replaceText = (nodeId: string, typed: string, text: string): void => {
  const card = appStore.getState().nodes.get(nodeId);
  if (card?.userMessage === typed && text !== typed) showText(card, text);
};

const showText = (card: Card, userMessage: string): void =>
  appStore.setState(({ nodes }) => ({ nodes: new Map(nodes).set(card.id, { ...card, userMessage }) }));
