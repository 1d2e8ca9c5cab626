/*
 * Asks one computer for its Codex sessions and turns the untyped answers into checked records.
 * Listing, reading and importing all go through `ask`, which wraps the request in a "browse"
 * command, polls for the result and hands it to a reader. Each kind of request looks under its own
 * key of the answer: "page", "detail" or "imported". The readers at the end decide which fields
 * may be absent and which make the answer unusable.
 */
import { remoteFailures } from "#engine/language/failures/remote-failures.ts";
import type { RemoteCommandResult } from "#engine/remote/commands/command-result.ts";
import type { SessionHistoryRequest } from "#engine/remote/commands/envelope.ts";
import type { RemoteDevice } from "#engine/remote/devices/device-records.ts";
import { createError, type Failure } from "#engine/shared/failures.ts";
import { plainObjectFrom } from "#engine/shared/plain-data.ts";
import { type Read, readFlag, readListOf, readNumber, readOr, readRecord, readText } from "#engine/shared/read-data.ts";
import { pollRemoteCommand } from "../../requests/poll-remote-command.ts";

/**
 * Taken from the request type, so both accept the same sources.
 */
export type SessionSource = SessionHistoryRequest["source"];

/** A conversation with Codex that took place at the computer itself. */
export interface CodexSessionEntry {
  readonly id: string;
  readonly title?: string | undefined;
  /** The working directory. */
  readonly cwd?: string | undefined;
  /** 0 when it is not known. */
  readonly updatedAt?: number | undefined;
}

/**
 * `nextCursor` is sent along to get the following page, and is null after the last one.
 */
export interface CodexSessionPage {
  readonly sessions: readonly CodexSessionEntry[];
  readonly nextCursor: string | null;
}

/**
 * Holds one page as it comes from the computer, or several joined ones. `nextCursor` then belongs
 * to the newest page.
 */
export interface CodexSessionDetail extends CodexSessionEntry {
  readonly messages: readonly SessionMessage[];
  readonly nextCursor: string | null;
  /** Part of a long session is left out, however far one reads. */
  readonly truncated?: boolean | undefined;
  /** What an import would lose. */
  readonly importWarnings?: readonly string[] | undefined;
  /** Why it would fail. */
  readonly importError?: string | undefined;
}

export interface SessionMessage {
  /** "user", "assistant" or whatever else an agent writes down. */
  readonly role: string;
  readonly text: string;
}

export interface SessionImportResult {
  readonly canvasId: string;
  /** The card with which to go on. */
  readonly nodeId: string;
  readonly warnings: readonly string[];
}

export interface SessionHistoryApi {
  readonly listSessions: (
    listing: Pick<SessionHistoryRequest, "source" | "archived" | "searchTerm" | "cursor">,
    signal: AbortSignal,
  ) => Promise<CodexSessionPage>;
  /**
   * Without a cursor it reads from the start. For a further page the hook also sends the
   * `updatedAt` it got with the earlier ones.
   */
  readonly readSession: (
    session: Pick<SessionHistoryRequest, "source" | "sessionId" | "cursor" | "updatedAt">,
    signal: AbortSignal,
  ) => Promise<CodexSessionDetail>;
  /** Nobody can take it back. It goes on until the computer has made a canvas of the session. */
  readonly importSession: (
    session: Pick<SessionHistoryRequest, "source" | "sessionId">,
  ) => Promise<SessionImportResult>;
}

/** The history of Codex on one computer. */
export const createRemoteSessionHistoryApi = (device: RemoteDevice): SessionHistoryApi => {
  // Sends one request and reads its answer. It rejects with `missing` if the computer answered,
  // but not with what was asked for. The signal is optional because an import is sent without one.
  const ask = async <Answer>(
    sessionHistory: SessionHistoryRequest,
    { read, missing, signal }: { read: Read<Answer>; missing: Failure; signal?: AbortSignal },
  ): Promise<Answer> => {
    // Checked before anything is sent. As the function is async, callers get a rejected promise
    // and not a throw.
    if (!device.snapshot.sessionHistory) {
      throw new Error("请更新执行电脑的 App / Update the execution computer app");
    }
    // Tells two failures apart: no session history in the result at all, or one whose expected
    // part cannot be read. A listing answered with `{ detail: {} }` is of the second sort.
    const readAnswer = (result: RemoteCommandResult): Answer => {
      const history = plainObjectFrom(result.sessionHistory);
      if (!history) throw createError(remoteFailures.noSessionAnswer);
      const answer = read(history);
      // Readers signal unusable data with undefined, so null or an empty list inside a record
      // still counts as an answer.
      if (answer === undefined) throw createError(missing);
      return answer;
    };
    return await pollRemoteCommand(
      device,
      { action: "browse", engine: "codex", sessionHistory },
      { readAnswer, signal },
    );
  };
  return {
    listSessions: (listing, signal) =>
      ask(
        { ...listing, kind: "list" },
        { read: field("page", readPage), missing: remoteFailures.noSessionList, signal },
      ),
    readSession: (session, signal) =>
      ask(
        { ...session, kind: "read" },
        { read: field("detail", readDetail), missing: remoteFailures.noSessionMessages, signal },
      ),
    // Takes no signal, so leaving the dialog ends the waiting of the caller and not this request.
    importSession: (session) =>
      ask(
        { ...session, kind: "import" },
        { read: field("imported", readImported), missing: remoteFailures.sessionNotImported },
      ),
  };
};

/**
 * Applies a reader to one property of an unknown value. If the value is no plain object, the
 * reader gets undefined and decides itself, so nothing throws here.
 */
const field =
  <Value>(name: string, read: Read<Value>): Read<Value> =>
  (value) =>
    read(plainObjectFrom(value)?.[name]);

/**
 * Optional in a list entry and in a detail alike, which is why both readers share them.
 */
const entryFields = { title: readText, cwd: readText, updatedAt: readNumber };

/**
 * Sessions and cursor have fallbacks, so a page without them reads as an empty last page. The page
 * itself has none.
 */
const readPage = readRecord<CodexSessionPage>(
  {
    sessions: readOr(readListOf(readRecord<CodexSessionEntry>({ id: readText }, entryFields)), []),
    nextCursor: readOr(readText, null),
  },
  {},
);

/**
 * Only the id has no fallback. A session without messages reads as an empty one.
 */
const readDetail = readRecord<CodexSessionDetail>(
  {
    id: readText,
    messages: readOr(readListOf(readRecord<SessionMessage>({ role: readText, text: readText }, {})), []),
    nextCursor: readOr(readText, null),
  },
  { ...entryFields, truncated: readFlag, importWarnings: readListOf(readText), importError: readText },
);

/**
 * Both ids are required, because the canvas is opened by the one and its card selected by the
 * other. Missing warnings count as none.
 */
const readImported = readRecord<SessionImportResult>(
  { canvasId: readText, nodeId: readText, warnings: readOr(readListOf(readText), []) },
  {},
);
