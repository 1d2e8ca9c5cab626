import type { LiveInput } from "#engine/remote/controller/live-input.ts";
import type { WorkspaceServices } from "../../services/workspace-services.ts";
import { createAgentCardApi } from "./agent-card-api.ts";
import { createComputerFiles } from "./computer-files.ts";
import { desktopOnly } from "./desktop-only.ts";

export type CodexApi = ReturnType<typeof createCodexApi>;

export const createCodexApi = (
  services: Pick<WorkspaceServices, "agents" | "relay" | "platform" | "auth" | "repo">,
) => {
  const { agents } = services;
  return {
    ...desktopOnly.codex,
    ...createAgentCardApi(services),
    // The files of both agents.
    ...createComputerFiles(services),

    /** Says something to a running turn. The card may be a delivery that is still on its way. */
    liveInput: (
      nodeId: string,
      text: string,
      mode: LiveInput["mode"],
      codexMentions?: LiveInput["codexMentions"],
      /** Under which the message then waits. The same one again is the same message. */
      clientInputId?: string,
      images?: LiveInput["images"],
    ): Promise<void> => agents.liveInput(nodeId, { text, mode, codexMentions, clientInputId, images }),

    /** Lets a waiting message join the running turn. "queued" when it has to wait all the same. */
    appendInput: (nodeId: string, inputId: string): Promise<string | undefined> => agents.appendInput(nodeId, inputId),
  };
};
