import { useEffectEvent, useLayoutEffect } from "react";
import { appStore, setSettingsOpen } from "#ui/store/app-store.ts";
import { selectNode } from "#ui/store/canvases/open-canvas.ts";
import type { GuideScene } from "../guide-scene.ts";

/** How the guide sets the stage: the shell's panels. */
export interface GuideStagehand {
  /** Opens the detail panel, with the composer in it, and sends the canvas list away. */
  readonly onShowControls: () => void;
  /** Sends both panels away. The promise ends with the last movement. */
  readonly onShowCanvas: () => Promise<void>;
  /** From now on the user can open the canvas list. */
  readonly onPrepareCanvasList: () => void;
  readonly onOpenCanvasList: () => void;
}

/** Opens and closes what a stage is about, once, as it begins. */
export const useStageEntry = ({ stage, toolStep, startCard }: GuideScene, stagehand: GuideStagehand): void => {
  const enter = useEffectEvent((): (() => void) | undefined => {
    if (stage === "canvas-list") stagehand.onPrepareCanvasList();
    if (stage === "activity-box" || stage === "search-box") stagehand.onOpenCanvasList();
    if (stage === "activity-box") showOpenCanvasInList();
    if (stage === "local-search") void stagehand.onShowCanvas();
    if (stage !== "tools") return undefined;
    if (toolStep === 0) {
      // The composer stands below a card, and there may be none selected any more.
      if (appStore.getState().selectedNodeId === null) selectNode(startCard?.nodeId ?? null);
      return void stagehand.onShowControls();
    }
    setSettingsOpen(true);
    return whenThere("[data-onboarding-advanced]", (setting) => setting.scrollIntoView({ block: "center" }));
  });
  // Before anything is drawn, so that the coach does not ask for a list that is about to open by itself.
  // biome-ignore lint/correctness/useExhaustiveDependencies: it runs for each stage and step
  useLayoutEffect(() => enter(), [stage, toolStep]);
};

const showOpenCanvasInList = (): void =>
  document.querySelector('.canvas-list-card[aria-current="page"]')?.scrollIntoView({ block: "nearest" });

/** The settings' code may still be on its way. */
const whenThere = (selector: string, act: (element: Element) => void): (() => void) => {
  let frame = 0;
  const look = (): void => {
    const element = document.querySelector(selector);
    if (element) act(element);
    else frame = requestAnimationFrame(look);
  };
  look();
  return () => cancelAnimationFrame(frame);
};
