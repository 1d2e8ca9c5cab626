/** What a computer answered to a command; each action fills its own fields. */
export interface RemoteCommandResult {
  /** The card that was created, or that goes on. */
  readonly nodeId?: string | undefined;
  /** How the turn ended that was to be stopped. */
  readonly stopStatus?: StopStatus | undefined;
  /** The command was taken back in time and will not run. */
  readonly deliveryCancelled?: boolean | undefined;
  readonly appendStatus?: string | undefined;
  readonly sideChat?: SideChat | undefined;
  readonly file?: TransferredFile | undefined;
  /** How far the computer is with a file; the relay client adds it while the transfer runs. */
  readonly transferProgress?: TransferProgress | undefined;
  // The rest belongs to the panel or browser that asked, which parses it.
  readonly commandPanel?: unknown;
  readonly directory?: unknown;
  readonly sessionHistory?: unknown;
  readonly mentions?: unknown;
  readonly claudeBrowse?: unknown;
}

export type StopStatus = "done" | "cancelled" | "error";

/** A conversation with the agent about one card, held by the computer. */
export interface SideChat {
  readonly id: string;
  readonly nodeId: string;
  /** The agent is answering. */
  readonly busy: boolean;
  readonly error: string | null;
  readonly messages: readonly SideChatMessage[];
}

export interface SideChatMessage {
  /** "user", or the agent's. */
  readonly role: string;
  readonly text: string;
}

/** A file that a computer has put into the cloud for this account's devices. Its user checks every field. */
export interface TransferredFile {
  readonly key: string;
  /** On the computer. */
  readonly name: string;
  readonly size: number;
  readonly sha256: string;
}

export interface TransferProgress {
  readonly phase: "preparing";
  /** From 0 to 99. */
  readonly percent: number;
}
