import type { ClaudeReference, CodexGoal, CodexReference, RemoteSettings, TurnCommand } from "../commands/envelope.ts";

/** What a message to an agent needs besides its text. */
export type AgentExecution = CodexExecution | ClaudeCodeExecution;

interface CommonExecution {
  /** Begins a session there. Without it, the message goes on with the session of the card that it answers. */
  readonly remoteTarget?: RemoteTarget | undefined;
  readonly fast?: boolean | undefined;
}

export interface RemoteTarget {
  readonly deviceId: string;
  /** The run of the computer's app that the user chose. */
  readonly epoch: string;
  readonly directory: string;
}

export interface CodexExecution extends CommonExecution {
  readonly type: "codex";
  readonly remoteSettings?: RemoteSettings | undefined;
  readonly mentions?: readonly CodexReference[] | undefined;
  /** Takes the place of a plain message. */
  readonly command?: TurnCommand | undefined;
  readonly goal?: CodexGoal | null | undefined;
}

export interface ClaudeCodeExecution extends CommonExecution {
  readonly type: "claude-code";
  readonly permissionMode?: string | undefined;
  readonly effort?: string | undefined;
  readonly mentions?: readonly ClaudeReference[] | undefined;
  /** The message itself is the goal. */
  readonly goal?: boolean | undefined;
  /** A session of Claude Code's own that a new conversation goes on with. */
  readonly resumeSessionId?: string | undefined;
}
