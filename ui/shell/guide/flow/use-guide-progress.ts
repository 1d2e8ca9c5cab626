/*
 * Keeps the guide's progress in React state and derives everything else from it on each render.
 * The store yields facts about that progress, both combine with the page into a scene, and
 * `advance` decides whether the scene already leads to a later stage. Sent messages and opened
 * cards move the progress through events, and the returned `change` lets the caller move it too.
 */
import { useEffect, useState } from "react";
import { useShallow } from "zustand/react/shallow";
import { sendInterfaceEvent } from "#ui/shared/interface-events.ts";
import { appStore, useAppStore } from "#ui/store/app-store.ts";
import type { GuideScene } from "../guide-scene.ts";
import { type GuideFacts, readGuideFacts, watchedCardOf } from "./guide-facts.ts";
import { advance, afterMessage, afterReturn, beginning, type GuideProgress } from "./guide-progress.ts";
import { useNotice } from "./use-notice.ts";

/** What only the shell can tell of the page. */
export type GuidePage = Pick<
  GuideScene,
  "detailVisible" | "canvasListVisible" | "drawerLayout" | "mobileLayout" | "extraSearchStep"
>;

export type ChangeProgress = (change: (progress: GuideProgress) => GuideProgress) => void;

/** Follows what the user does in the app itself. It renders when the guide comes further, and never for a growing text. */
export const useGuideProgress = (page: GuidePage) => {
  const [progress, change] = useState(beginning);
  const facts = useAppStore(useShallow((state) => readGuideFacts(state, progress)));
  const scene = guideScene(progress, facts, page);
  const next = advance(progress, scene, facts);
  // Setting state while rendering makes React render again at once with the new stage. This comes
  // to rest only because `advance` hands back the same object when the stage stays.
  if (next !== progress) change(next);

  useNotice("mossferry:guide-message-sent", (sent) => change((current) => afterMessage(current, sent)));
  useNotice("mossferry:canvas-node-opened", ({ nodeId }) => {
    // The selection is read from the store at the moment of the event, since the rendered facts
    // may be older.
    const isBack = nodeId === scene.startCard?.nodeId && nodeId === appStore.getState().selectedNodeId;
    if (scene.stage === "select" && !scene.paused && !scene.questionPending && isBack) change(afterReturn);
  });
  useSampleQuestions(scene, facts);

  return { scene, facts, change };
};

export const guideScene = (
  { localSearchPending: _, ...progress }: GuideProgress,
  { paused, questionPending, firstCardSelected }: GuideFacts,
  page: GuidePage,
): GuideScene => {
  const asksFirstCard = progress.stage === "followup" || progress.stage === "branch";
  return {
    ...progress,
    ...page,
    paused,
    questionPending,
    watchedCard: watchedCardOf(progress),
    needsOpenCard: asksFirstCard && !page.detailVisible,
    wrongCardSelected: asksFirstCard && !firstCardSelected,
  };
};

/** Offers the composer a question as soon as it stands below the first card. It takes each of them once. */
const useSampleQuestions = ({ stage, startCard, paused, questionPending }: GuideScene, facts: GuideFacts): void => {
  const isAsked = facts.firstCardSelected && !paused && !questionPending;
  useEffect(() => {
    if (!isAsked || !startCard || (stage !== "followup" && stage !== "branch")) return undefined;
    const { canvasId, nodeId } = startCard;
    // The cleanup cancels a timer that has not fired, so a stage that ends at once offers nothing.
    const timer = setTimeout(() => sendInterfaceEvent("mossferry:guide-prefill", { canvasId, nodeId, step: stage }));
    return () => clearTimeout(timer);
  }, [stage, startCard, isAsked]);
};
