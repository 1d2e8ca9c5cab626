import { useEffect, useState } from "react";
import type { AgentEngine } from "#engine/remote/commands/envelope.ts";
import { pageStorage } from "#engine/shared/page-storage.ts";
import { onInterfaceEvent } from "#ui/shared/interface-events.ts";
import type { AppState } from "#ui/store/app-state.ts";
import { appStore, useAppStore } from "#ui/store/app-store.ts";
import { isPlaceholder } from "#ui/store/sending/sent-card.ts";
import { type ExecutionMode, selectCanvasFacts } from "./canvas-facts.ts";

/** In which mode the next message goes out, and the way to the others. */
export interface ModeChoice {
  readonly mode: ExecutionMode;
  /** The canvas can go on in this mode alone. */
  readonly locked: boolean;
  /** New canvases are for chats alone: the guide for newcomers runs. */
  readonly chatOnly: boolean;
  /** The agent to which the user gets from a chat. */
  readonly agent: AgentEngine;
  readonly choose: (mode: ExecutionMode) => void;
}

export const useExecutionMode = (chatOnly: boolean): ModeChoice => {
  const boundMode = useAppStore((state) => selectCanvasFacts(state).boundMode);
  const [chosen, setChosen] = useState(() => initialMode(appStore.getState()));
  const [agent, setAgent] = useState<AgentEngine>(chosen === "chat" ? "codex" : chosen);
  useEffect(
    () =>
      onInterfaceEvent("mossferry:codex-imported", () => {
        setChosen("codex");
        setAgent("codex");
      }),
    [],
  );
  const choose = (mode: ExecutionMode): void => {
    if (chatOnly) return;
    setChosen(mode);
    if (mode !== "chat") setAgent(mode);
  };
  // A first message that did not get there comes back into the field of an empty canvas, and is still for its agent.
  const hasNoCard = useAppStore(({ nodes }) => [...nodes.values()].every(isPlaceholder));
  const agentOfFirst = hasNoCard && boundMode !== "chat" ? boundMode : undefined;
  useEffect(() => {
    if (!agentOfFirst) return;
    setChosen(agentOfFirst);
    setAgent(agentOfFirst);
  }, [agentOfFirst]);
  const free = chatOnly ? "chat" : chosen;
  return { mode: boundMode ?? free, locked: boundMode !== undefined, chatOnly, agent, choose };
};

/** A new account begins with a chat, whatever was used on this device before. */
const initialMode = ({ canvases, settings }: AppState): ExecutionMode => {
  const isNew = canvases.length === 0 && !settings?.lastModelSelection && !settings?.defaultProviderId;
  return !isNew && pageStorage.getItem("mossferry.executionMode") === "claude-code" ? "claude-code" : "chat";
};
