import type { LiveInput } from "#engine/remote/controller/live-input.ts";
import type { WorkspaceServices } from "../../services/workspace-services.ts";
import { createAgentCardApi } from "./agent-card-api.ts";
import { desktopOnly } from "./desktop-only.ts";

export type ClaudeCodeApi = ReturnType<typeof createClaudeCodeApi>;

export const createClaudeCodeApi = ({ agents }: Pick<WorkspaceServices, "agents">) => ({
  ...desktopOnly.claudeCode,
  ...createAgentCardApi({ agents }),

  /** Says something to a running turn. The card may be a delivery that is still on its way. */
  liveInput: (
    nodeId: string,
    text: string,
    mode: LiveInput["mode"],
    images?: LiveInput["images"],
    /** The same one again is another try of the same message. */
    messageId?: string,
  ): Promise<void> => agents.liveInput(nodeId, { text, mode, images, messageId }),

  /** Lets a waiting message join the running turn. */
  appendInput: async (nodeId: string, inputId: string): Promise<void> => {
    await agents.appendInput(nodeId, inputId);
  },

  /** After a stop, goes on with the messages that wait. Returns the card of the first. */
  resumeQueue: (nodeId: string): Promise<{ readonly nodeId: string }> => agents.resumeQueue(nodeId),
});
