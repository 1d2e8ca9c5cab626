import { useEffect, useEffectEvent, useState } from "react";
import { onInterfaceEvent, sendInterfaceEvent } from "#ui/shared/interface-events.ts";

interface GuidedCardOptions {
  /** The list is open. Closing it ends the guide. */
  readonly open: boolean;
  readonly guided: boolean;
  readonly onStart: () => void;
}

/** The card on which the guide for newcomers explains the list; null at all other times. `complete` hands back to the guide. */
export const useGuidedCard = ({ open, guided, onStart }: GuidedCardOptions) => {
  const [run, setRun] = useState(0);
  const [nodeId, setNodeId] = useState<string | null>(null);
  const start = useEffectEvent((startId: string) => {
    setRun(run + 1);
    setNodeId(startId);
    onStart();
  });
  useEffect(() => onInterfaceEvent("mossferry:activity-guide-start", (detail) => start(detail.nodeId)), []);

  useEffect(() => (guided ? () => setNodeId(null) : undefined), [guided]);

  useEffect(() => {
    if (open || nodeId === null) return;
    setNodeId(null);
    sendInterfaceEvent("mossferry:activity-guide-end");
  }, [open, nodeId]);

  const complete = (): void => {
    setNodeId(null);
    sendInterfaceEvent("mossferry:activity-guide-complete");
  };
  return { run, nodeId, complete };
};
