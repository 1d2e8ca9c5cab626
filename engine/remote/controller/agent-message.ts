import type { AgentEngine } from "../commands/envelope.ts";
import type { UploadableAttachment } from "../relay/relay-attachments.ts";
import type { AgentExecution } from "./agent-execution.ts";
import type { CommandFields } from "./delivery/capabilities.ts";

/** A message to an agent, as the interface sends it. */
export interface AgentMessage {
  /** Under which its progress is told, and under which it can be taken back. */
  readonly deliveryId?: string | undefined;
  readonly canvasId: string;
  /** The card that the message answers; null begins a session. */
  readonly parentId: string | null;
  readonly content: string;
  readonly model: string;
  readonly attachments?: readonly UploadableAttachment[] | undefined;
  /** Agents take none: their code is on the computer. */
  readonly codebaseIds?: readonly string[] | undefined;
  readonly execution?: AgentExecution | undefined;
}

export const engineOfMessage = ({ execution }: AgentMessage): AgentEngine => execution?.type ?? "codex";

/** The message in the terms of its agent. */
export const messageFields = ({ content, model, execution }: AgentMessage): CommandFields => {
  if (execution?.type === "claude-code") {
    const { permissionMode, effort, mentions, fast, goal } = execution;
    return {
      text: content,
      settings: { model, effort },
      claudePermissionMode: permissionMode,
      claudeMentions: mentions,
      fast,
      goal: goal ? { objective: content } : undefined,
    };
  }
  const { mentions, command, fast, goal, remoteSettings } = execution ?? {};
  return { text: content, codexMentions: mentions, turnCommand: command, fast, goal, settings: remoteSettings };
};

/** The same for the first message of a session, which also says how the session is to run. */
export const firstMessageFields = (message: AgentMessage, directory: string): CommandFields => {
  const { model, execution } = message;
  const fields = messageFields(message);
  return {
    ...fields,
    directory,
    settings: { ...fields.settings, model },
    claudeResumeSessionId: execution?.type === "claude-code" ? execution.resumeSessionId : undefined,
  };
};
