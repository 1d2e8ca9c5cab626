import { useLayoutEffect, useReducer } from "react";
import type { AgentEngine } from "#engine/remote/commands/envelope.ts";
import { claudeCodeProviderId, codexAgentProviderId } from "#engine/shared/identifiers.ts";
import { SideChatPanel } from "#ui/agent/side-chat/side-chat-panel.tsx";
import { appStore, useAppStore } from "#ui/store/app-store.ts";
import { highlightPathIds } from "#ui/store/card-choice.ts";
import { hasStayed } from "#ui/store/cards/going-on.ts";
import { isPlaceholder } from "#ui/store/sending/sent-card.ts";
import { selectedCard } from "../draft/canvas-facts.ts";

/** The conversation beside the task of the selected card, if that is one of this agent's. It ends when the user turns away. */
export const SelectedSideChat = ({ engine }: { readonly engine: AgentEngine }) => {
  const nodeId = useAppStore((state) => {
    const card = selectedCard(state);
    return card?.providerId === providerIds[engine] && !isPlaceholder(card) ? card.id : null;
  });
  const [stay, turnAway] = useReducer((count: number) => count + 1, 0);
  useLayoutEffect(() => {
    /** As it was when the user last stood at the end of the path. To read back from there is not to turn away. */
    let atEnd = appStore.getState();
    return appStore.subscribe((state, previous) => {
      const { selectedNodeId } = state;
      const isAtEnd = selectedNodeId === null || selectedNodeId === atEnd.selectedNodeId;
      if (!isAtEnd && highlightPathIds(atEnd.nodes, atEnd.selectedNodeId).has(selectedNodeId)) return;
      if (!hasStayed(state, previous) && !hasStayed(state, atEnd)) turnAway();
      atEnd = state;
    });
  }, []);
  return <SideChatPanel key={stay} nodeId={nodeId} engine={engine} />;
};

const providerIds = { codex: codexAgentProviderId, "claude-code": claudeCodeProviderId } as const;
