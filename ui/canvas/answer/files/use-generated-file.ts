import { useEffect, useRef, useState } from "react";
import type { DeliveryProgress } from "#engine/shared/event-hub.ts";

/** How the last action ended. A reason is an error's text, yet to be translated. */
export type FileOutcome =
  | { readonly kind: "saved" | "handed-over" }
  | { readonly kind: "failed"; readonly reason: unknown; readonly action: FileAction | null };

/** To show the file in another app, or to keep it on this device. */
export type FileAction = "open" | "transfer";

export interface GeneratedFileState {
  /** This device has a copy that it can open. */
  readonly isHere: boolean;
  /** Null at rest. */
  readonly progress: DeliveryProgress | null;
  readonly outcome: FileOutcome | null;
  /** One at a time. */
  readonly runFileAction: (action: FileAction) => Promise<void>;
  readonly forgetOutcome: () => void;
}

const successMs = 4_000;

/** A file on the card's computer. Another file needs another component: nothing here carries over. */
export const useGeneratedFile = (nodeId: string, source: string): GeneratedFileState => {
  const [isHere, setHere] = useState(false);
  const [progress, setProgress] = useState<DeliveryProgress | null>(null);
  const [outcome, setOutcome] = useState<FileOutcome | null>(null);
  const isRunning = useRef(false);

  useEffect(() => {
    api.codex.generatedFile(nodeId, source, "location").then(
      ({ location }) => setHere(location === "local"),
      (reason) => setOutcome({ kind: "failed", reason, action: null }),
    );
  }, [nodeId, source]);

  useEffect(() => {
    if (!outcome || outcome.kind === "failed") return undefined;
    const timer = setTimeout(setOutcome, successMs, null);
    return () => clearTimeout(timer);
  }, [outcome]);

  const runFileAction = async (action: FileAction): Promise<void> => {
    if (isRunning.current) return;
    isRunning.current = true;
    setOutcome(null);
    setProgress({ phase: "preparing", percent: 0 });
    try {
      const { location, saved } = await api.codex.generatedFile(nodeId, source, action, setProgress);
      // A save that was called off takes no earlier copy away.
      setHere((wasHere) => wasHere || location === "local");
      if (action === "transfer" && saved) setOutcome({ kind: location === "local" ? "saved" : "handed-over" });
    } catch (reason) {
      setOutcome({ kind: "failed", reason, action });
    } finally {
      isRunning.current = false;
      setProgress(null);
    }
  };

  return { isHere, progress, outcome, runFileAction, forgetOutcome: () => setOutcome(null) };
};
