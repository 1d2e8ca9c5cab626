import { useCallback, useState } from "react";
import { flushSync } from "react-dom";
import { appStore } from "#ui/store/app-store.ts";
import { shouldFollowSentNode } from "#ui/store/card-choice.ts";
import type { SendResult } from "#ui/store/sending/send-types.ts";
import { focusReading } from "./detail-panel.tsx";
import type { DetailPanelHandle } from "./use-detail-panel.ts";

/** The card just sent that the detail panel is asked to move on to. */
export const useFollowRequest = (detail: DetailPanelHandle, showCard: () => void) => {
  const [request, setRequest] = useState<SendResult | null>(null);

  /** A first question opens the panel. A further one takes along only a reader who is still where it was asked. */
  const messageSent = useCallback(
    (sentNode: SendResult): void => {
      const { nodes, currentCanvasId, selectedNodeId: currentSelectedNodeId } = appStore.getState();
      if (sentNode.parentId === null) {
        detail.open();
        // The composer moves to the panel, and what was in it loses the focus.
        focusReading();
      } else if (detail.isWanted() && nodes.has(sentNode.nodeId)) {
        if (!shouldFollowSentNode({ sentNode, currentCanvasId, currentSelectedNodeId })) return;
        // At once. Left waiting, it is rendered when the board measures the new card, and no size may change then.
        flushSync(() => setRequest(sentNode));
      }
    },
    [detail],
  );

  const handled = useCallback(
    (nodeId: string): void => setRequest((current) => (current?.nodeId === nodeId ? null : current)),
    [],
  );

  /** The user has jumped to a card from elsewhere, and is not to be led away from it. */
  const openOtherCard = useCallback((): void => {
    setRequest(null);
    showCard();
  }, [showCard]);

  return { request, messageSent, handled, openOtherCard };
};
