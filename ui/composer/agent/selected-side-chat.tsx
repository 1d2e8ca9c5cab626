import type { AgentEngine } from "#engine/remote/commands/envelope.ts";
import { claudeCodeProviderId, codexAgentProviderId } from "#engine/shared/identifiers.ts";
import { SideChatPanel } from "#ui/agent/side-chat/side-chat-panel.tsx";
import { useAppStore } from "#ui/store/app-store.ts";
import { isPlaceholder } from "#ui/store/sending/sent-card.ts";
import { selectedCard } from "../draft/canvas-facts.ts";

/** The conversation beside the task of the selected card, if that is one of this agent's. */
export const SelectedSideChat = ({ engine }: { readonly engine: AgentEngine }) => {
  const nodeId = useAppStore((state) => {
    const card = selectedCard(state);
    return card?.providerId === providerIds[engine] && !isPlaceholder(card) ? card.id : null;
  });
  return nodeId && <SideChatPanel key={nodeId} nodeId={nodeId} engine={engine} />;
};

const providerIds = { codex: codexAgentProviderId, "claude-code": claudeCodeProviderId } as const;
