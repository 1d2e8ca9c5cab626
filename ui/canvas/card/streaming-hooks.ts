import { useEffect, useLayoutEffect, useState } from "react";
import { sendWindowEvent } from "#engine/shared/window-events.ts";
import { afterTwoFrames } from "#ui/shared/frame-delay.ts";
import type { Card } from "#ui/store/app-state.ts";
import { isVisuallyStreaming } from "#ui/store/card-choice.ts";

type CardId = string | null | undefined;

/** True while the card streams, and after a good end until its last words have been painted. */
export const useVisualStreaming = (nodeId: CardId, status: Card["status"] | undefined): boolean => {
  const id = nodeId ?? null;
  const [heldId, hold] = useState(status === "streaming" ? id : null);

  useLayoutEffect(() => {
    if (status === "done" && id !== null && heldId === id) return afterTwoFrames(() => hold(null));
    hold(status === "streaming" ? id : null);
    return undefined;
  }, [id, status, heldId]);

  return status !== undefined && isVisuallyStreaming(id, status, heldId);
};

/** Tells the engine's trace of a turn that the answer has reached the screen. */
export const useChatRenderedSignal = (nodeId: CardId, hasAnswer: boolean): void => {
  useEffect(() => {
    if (nodeId && hasAnswer) sendWindowEvent("mossferry:chat-rendered", nodeId);
  }, [nodeId, hasAnswer]);
};
