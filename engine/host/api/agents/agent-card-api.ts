import type { SideChat } from "#engine/remote/commands/command-result.ts";
import type { PendingInput } from "#engine/remote/devices/device-records.ts";
import type { WorkspaceServices } from "../../services/workspace-services.ts";

/** What both agents can do with a card. Each call resolves once the card's computer has confirmed it. */
export const createAgentCardApi = ({ agents }: Pick<WorkspaceServices, "agents">) => ({
  /** Opens a conversation with the agent about the card, beside its session. */
  sideChatOpen: (nodeId: string): Promise<SideChat> => agents.sideChatOpen(nodeId),
  sideChatGet: (sideChatId: string): Promise<SideChat> => agents.sideChatGet(sideChatId),
  /** With the same id again, it is another try of the same message. */
  sideChatSend: (sideChatId: string, text: string, messageId?: string): Promise<SideChat> =>
    agents.sideChatSend(sideChatId, text, messageId),
  sideChatClose: (sideChatId: string): Promise<void> => agents.sideChatClose(sideChatId),

  /** What waits on the computer for the running turn or for its end. */
  pendingInputs: (nodeId: string): Promise<readonly PendingInput[]> => agents.pendingInputs(nodeId),
  /** Takes a waiting message back. */
  removeInput: (nodeId: string, inputId: string): Promise<void> => agents.removeInput(nodeId, inputId),
});
