import { useEffect, useEffectEvent } from "react";
import { sendInterfaceEvent } from "#ui/shared/interface-events.ts";
import type { GuideScene } from "../guide-scene.ts";
import { afterSearch } from "./guide-progress.ts";
import type { ChangeProgress } from "./use-guide-progress.ts";
import { useNotice } from "./use-notice.ts";

/** An entry of the canvas list that leads on, while all others wait for the end of the guide. */
export type GuidedEntry = "activity" | "search";

interface GuidedDialogsOptions {
  readonly onEntryReady: (entry: GuidedEntry | null) => void;
  readonly onClose: () => void;
  /** See `GuidePlacement`. */
  readonly localSearchPending: boolean | null;
}

/** Activity and search explain themselves. The guide lets the user in, steps aside, and takes over again at their end. */
export const useGuidedDialogs = (scene: GuideScene, change: ChangeProgress, options: GuidedDialogsOptions): void => {
  const { localSearchPending, onClose } = options;
  const entry = readyEntry(scene);
  const reportEntry = useEffectEvent(options.onEntryReady);
  useEffect(() => {
    reportEntry(entry);
    return () => reportEntry(null);
  }, [entry]);

  useNotice("mossferry:activity-guide-entry", () => {
    if (entry !== "activity" || !scene.startCard) return;
    change((progress) => ({ ...progress, activityGuided: true }));
    sendInterfaceEvent("mossferry:activity-guide-start", { nodeId: scene.startCard.nodeId });
  });
  useNotice("mossferry:activity-guide-complete", () =>
    change((progress) => ({ ...progress, activityGuided: false, stage: "search-box" })),
  );
  useNotice("mossferry:activity-guide-end", onClose);

  useNotice("mossferry:search-guide-entry", () => {
    if (entry !== "search") return;
    change((progress) => ({ ...progress, searchGuided: true, localSearchPending: localSearchPending ?? true }));
  });
  useNotice("mossferry:search-guide-complete", () =>
    change((progress) => afterSearch(progress, scene.extraSearchStep)),
  );
};

const readyEntry = ({ stage, activityGuided, searchGuided }: GuideScene): GuidedEntry | null => {
  if (stage === "activity-box" && !activityGuided) return "activity";
  return stage === "search-box" && !searchGuided ? "search" : null;
};
