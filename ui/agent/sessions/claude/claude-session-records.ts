import { readListOf, readNumber, readOr, readRecord, readText } from "#engine/shared/read-data.ts";
import type { SessionMessage } from "../codex/session-history.ts";

/** A session of Claude Code's own, as its computer lists it. */
export interface ClaudeSessionEntry {
  readonly id: string;
  readonly title: string;
  /** One without it cannot be gone on with. */
  readonly directory?: string | undefined;
  /** Zero when unknown. */
  readonly updatedAt: number;
}

/** A page of the list, or of one session. */
export interface ClaudeSessionsAnswer {
  readonly sessions?: readonly ClaudeSessionEntry[] | undefined;
  readonly session?: ClaudeSessionEntry | undefined;
  readonly messages?: readonly SessionMessage[] | undefined;
  /** Where the next page begins. */
  readonly nextOffset?: number | undefined;
}

const readSession = readRecord<ClaudeSessionEntry>(
  { id: readText, title: readOr(readText, ""), updatedAt: readOr(readNumber, 0) },
  { directory: readText },
);

export const readSessionsAnswer = readRecord<ClaudeSessionsAnswer>(
  {},
  {
    sessions: readListOf(readSession),
    session: readSession,
    messages: readListOf(readRecord<SessionMessage>({ role: readText, text: readText }, {})),
    nextOffset: readNumber,
  },
);

/** A session goes on where it was, so it needs its directory. */
export const isUsable = ({ directory }: ClaudeSessionEntry): boolean => Boolean(directory);
