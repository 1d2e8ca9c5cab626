/*
 * Holds what the session browser knows and runs its requests: the listing, the pages of sessions,
 * the open session and the task under way. All requests share one scope, so a new one takes the
 * place of the one before, whose late answer no longer counts. List and messages follow the same
 * path: ask for a page, put it behind the earlier ones with `addPage`, and store the result only
 * if that succeeds. A refused page therefore leaves the earlier ones as they were.
 */
import { useEffect, useEffectEvent, useState } from "react";
import { useScopedRequest } from "#ui/shared/requests/use-scoped-request.ts";
import { openImportedSession } from "./open-imported-session.ts";
import type {
  CodexSessionDetail,
  CodexSessionEntry,
  CodexSessionPage,
  SessionHistoryApi,
  SessionSource,
} from "./session-history.ts";
import { addPage, messagePages, type Paged, sessionPages, withoutMessages } from "./session-pages.ts";

/** What the computer is being asked for. Of several wishes the newest counts. */
export type SessionTask = "list" | "more-sessions" | "messages" | "more-messages" | "import" | "open-canvas";

/** Which sessions are listed. */
export interface SessionListing {
  readonly source: SessionSource;
  readonly archived: boolean;
  readonly searchTerm: string;
}

interface CodexSessionsOptions {
  /** Of whose history it is. */
  readonly computerKey: string;
  readonly history: SessionHistoryApi;
  readonly initialSource: SessionSource;
  /** The canvas of the session is open. */
  readonly onImported: () => void;
}

export const useCodexSessions = ({ computerKey, history, initialSource, onImported }: CodexSessionsOptions) => {
  const request = useScopedRequest();
  // Names the latest request and is not reset when it ends. The hook hands it out only while the
  // request is busy.
  const [task, setTask] = useState<SessionTask>("list");
  const [listing, setListing] = useState<SessionListing>({ source: initialSource, archived: false, searchTerm: "" });
  const [list, setList] = useState<Paged<CodexSessionPage> | null>(null);
  const [opened, setOpened] = useState<Paged<CodexSessionDetail> | null>(null);
  const { source } = listing;

  // With `before` it fetches the page after it, without it the first one. The old list is not
  // cleared here, so a refresh that fails keeps it.
  const loadSessionList = (wanted: SessionListing, before: Paged<CodexSessionPage> | null): void => {
    setTask(before ? "more-sessions" : "list");
    const { searchTerm, ...others } = wanted;
    // No cursor in the state is null, but in a request it is left undefined.
    const cursor = before?.shown.nextCursor ?? undefined;
    void request.run(async (signal) => {
      const page = await history.listSessions({ ...others, searchTerm: searchTerm || undefined, cursor }, signal);
      return addPage(before, page, sessionPages);
    }, setList);
  };
  // Sees the current listing without being a dependency, so the effect asks once on mount and not
  // again when the listing changes.
  const loadFirst = useEffectEvent(() => loadSessionList(listing, null));
  useEffect(() => loadFirst(), []);

  // A fresh read shows the entry at once with its title and no messages; a further page leaves
  // what is shown alone until it arrives.
  const loadSessionDetail = (entry: CodexSessionEntry, before: Paged<CodexSessionDetail> | null): void => {
    setTask(before ? "more-messages" : "messages");
    if (!before) setOpened({ shown: withoutMessages(entry), cursors: new Set() });
    // Null for a fresh read, and spreading null adds nothing to the request.
    const continuation = before && { cursor: before.shown.nextCursor ?? undefined, updatedAt: before.shown.updatedAt };
    const read = async (signal: AbortSignal): Promise<Paged<CodexSessionDetail>> => {
      const page = await history.readSession({ source, sessionId: entry.id, ...continuation }, signal);
      return addPage(before, page, messagePages);
    };
    void request.run(async (signal) => {
      // `opened` is the value from the render in which the read was asked for, so it still holds
      // what the emptied detail replaced. After an abort it must not be put back, as something
      // newer may be on screen.
      try {
        return await read(signal);
      } catch (error) {
        // What was on screen before: the list, or the same session as it was read last.
        if (!signal.aborted) setOpened(opened);
        // Passed on so that the request still ends in an error that can be shown.
        throw error;
      }
    }, setOpened);
  };

  // The inner `onImported` comes when the computer is done and only changes the task. The outer
  // one follows when the canvas has been opened. The session name joins computer, source and id,
  // as in "study/cli/2", so equal ids elsewhere are not taken for the same import.
  const importSelectedSession = (sessionId: string): void => {
    setTask("import");
    void request.run(
      (signal) =>
        openImportedSession({
          session: `${computerKey}/${source}/${sessionId}`,
          importSession: () => history.importSession({ source, sessionId }),
          onImported: () => setTask("open-canvas"),
          signal,
        }),
      onImported,
    );
  };

  return {
    listing,
    sessions: list?.shown.sessions ?? [],
    /** Where the next page of them begins; null after the last. */
    nextSessions: list?.shown.nextCursor ?? null,
    /** The session that is looked into, as far as it is read. */
    detail: opened?.shown ?? null,
    /** What is under way. */
    task: request.busy ? task : null,
    /** As thrown. */
    error: request.error,
    /** Begins a list anew. */
    show: (changes: Partial<SessionListing>): void => {
      // Passed on directly, because `listing` keeps its old value until the next render.
      const wanted = { ...listing, ...changes };
      setListing(wanted);
      setList(null);
      setOpened(null);
      loadSessionList(wanted, null);
    },
    refresh: () => loadSessionList(listing, null),
    loadMoreSessions: () => loadSessionList(listing, list),
    lookInto: (entry: CodexSessionEntry) => loadSessionDetail(entry, null),
    // The detail that is shown also serves as the entry, as it carries the id.
    loadMoreMessages: () => opened && loadSessionDetail(opened.shown, opened),
    backToList: (): void => {
      // Without this the answer still on its way would open the session again.
      request.drop();
      setOpened(null);
    },
    importSession: importSelectedSession,
  };
};

export type CodexSessions = ReturnType<typeof useCodexSessions>;
