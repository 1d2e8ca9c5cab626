import { readFlag, readListOf, readNumber, readOneOf, readOr, readRecord, readText } from "#engine/shared/read-data.ts";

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

const stopStatuses = ["done", "cancelled", "error"] as const;
export type StopStatus = (typeof stopStatuses)[number];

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

/** The `result` of a command's row. What the computer wrote in another form is taken as absent. */
export const parseCommandResult = (value: unknown): RemoteCommandResult => readResult(value) ?? {};

const readResult = readRecord<RemoteCommandResult>(
  {},
  {
    nodeId: readText,
    stopStatus: readOneOf(stopStatuses),
    deliveryCancelled: readFlag,
    appendStatus: readText,
    sideChat: readRecord<SideChat>(
      {
        id: readText,
        nodeId: readText,
        busy: readOr(readFlag, false),
        error: readOr(readText, null),
        messages: readOr(readListOf(readRecord<SideChatMessage>({ role: readText, text: readText }, {})), []),
      },
      {},
    ),
    // Read in any form, so that a bad one is refused as such and not taken for none.
    file: readRecord<TransferredFile>(
      {
        key: readOr(readText, ""),
        name: readOr(readText, ""),
        size: readOr(readNumber, -1),
        sha256: readOr(readText, ""),
      },
      {},
    ),
    transferProgress: readRecord<TransferProgress>({ phase: readOneOf(["preparing"]), percent: readNumber }, {}),
    commandPanel: (panel) => panel,
    directory: (listing) => listing,
    sessionHistory: (history) => history,
    mentions: (mentions) => mentions,
    claudeBrowse: (answer) => answer,
  },
);
