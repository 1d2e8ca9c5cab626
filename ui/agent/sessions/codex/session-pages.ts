import type { CodexSessionDetail, CodexSessionEntry, CodexSessionPage } from "./session-history.ts";

/** Pages put together, with the cursors that have led to them. */
export interface Paged<Page> {
  readonly shown: Page;
  readonly cursors: ReadonlySet<string>;
}

/** `join` puts a further page behind what is shown. A cursor that comes again would lead round in circles. */
export const addPage = <Page extends { readonly nextCursor: string | null }>(
  before: Paged<Page> | null,
  page: Page,
  { join, refusal }: { readonly join: (shown: Page, page: Page) => Page; readonly refusal: string },
): Paged<Page> => {
  const { nextCursor } = page;
  if (nextCursor !== null && before?.cursors.has(nextCursor)) throw new Error(refusal);
  const cursors = new Set(before?.cursors);
  if (nextCursor !== null) cursors.add(nextCursor);
  return { shown: before ? join(before.shown, page) : page, cursors };
};

export const sessionPages = {
  /** Sessions that went on meanwhile come again, and keep their place. */
  join: ({ sessions }: CodexSessionPage, page: CodexSessionPage): CodexSessionPage => ({
    ...page,
    sessions: [...new Map([...sessions, ...page.sessions].map((session) => [session.id, session])).values()],
  }),
  refusal: "会话分页异常，请刷新列表。 / Invalid session pagination. Please refresh the list.",
};

export const messagePages = {
  join: (shown: CodexSessionDetail, page: CodexSessionDetail): CodexSessionDetail => ({
    ...shown,
    nextCursor: page.nextCursor,
    messages: [...shown.messages, ...page.messages],
    truncated: shown.truncated || page.truncated,
  }),
  refusal: "会话分页异常，请重新读取。 / Invalid history pagination. Please reload.",
};

/** What is known of a session before its messages are here. */
export const withoutMessages = (entry: CodexSessionEntry): CodexSessionDetail => ({
  ...entry,
  messages: [],
  nextCursor: null,
});
