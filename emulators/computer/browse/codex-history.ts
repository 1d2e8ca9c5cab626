/*
 * Serves the Codex conversations of the computer: a list, the messages of one, or its import as a
 * canvas. Listing and reading work on the fixed past sessions and change nothing. An import writes
 * a canvas and its cards to the backend, then tells the agents about it, so that the canvas has an
 * engine and a folder to go on with.
 */
import type { BackendClient } from "#engine/backend/http/backend-client.ts";
import type { SessionHistoryRequest } from "#engine/remote/commands/envelope.ts";
import { codexAgentProviderId, newId } from "#engine/shared/identifiers.ts";
import type { Agents } from "../agents/agents.ts";
import { findSession, type PastSession, pageOf, pastSessions } from "./past-sessions.ts";

const stillRunning = "会话仍在执行，请先在 Codex 中停止或等待完成再导入";
const withoutActivities = "工具调用、推理内部记录等未转换成聊天正文；续聊依赖原 Codex 上下文。";

/** Lists, shows or takes over the conversations that people have had with Codex at the computer. */
export const browseHistory = async (
  request: SessionHistoryRequest,
  { client, agents, isOdd }: { readonly client: BackendClient; readonly agents: Agents; readonly isOdd: boolean },
) => {
  // A cursor is the offset as text, so "20" starts at the 21st entry. A missing or unreadable one
  // starts at the beginning.
  const offset = Number(request.cursor) || 0;
  if (request.kind === "list") {
    const { page, next } = pageOf(pastSessions.filter(matches(request)), offset);
    // An odd computer gives the same cursor after every page, so its list has no end.
    return { page: { sessions: page.map(describe), nextCursor: isOdd ? "20" : cursorOf(next) } };
  }
  const session = findSession(request.sessionId);
  if (request.kind === "read") {
    // Pages hold 60 messages here, so the session with 300 takes five.
    const { page, next } = pageOf(session.messages, offset, 60);
    // A running session can be read, but carries the reason why it cannot be imported; the import
    // itself throws the same words.
    const importError = session.isRunning ? { importError: stillRunning } : {};
    const detail = {
      ...describe(session),
      messages: page,
      nextCursor: cursorOf(next),
      truncated: session.messages.length > 200,
    };
    return { detail: { ...detail, importWarnings: [withoutActivities], ...importError } };
  }
  if (session.isRunning) throw new Error(stillRunning);
  return { imported: { ...(await importSession(session, client, agents)), warnings: [withoutActivities] } };
};

const matches =
  ({ archived = false, source, searchTerm = "" }: SessionHistoryRequest) =>
  (session: PastSession): boolean =>
    session.isArchived === archived &&
    session.source === source &&
    session.title.toLowerCase().includes(searchTerm.toLowerCase());

const describe = ({ id, title, directory, updatedAt }: PastSession) => ({ id, title, cwd: directory, updatedAt });

const cursorOf = (next: number | null): string | null => (next === null ? null : String(next));

/** Makes a canvas of the session. It is in the cloud when this ends. */
const importSession = async (session: PastSession, client: BackendClient, agents: Agents) => {
  const canvasId = newId();
  const at = Date.now();
  const times = { created_at: at, updated_at: at };
  // Questions and answers are paired by position, which holds because each turn has one of both.
  // Activities are dropped, as the warning says.
  const questions = session.messages.filter(({ role }) => role === "user");
  const answers = session.messages.filter(({ role }) => role === "assistant");
  const ids = questions.map(newId);
  // The cards form a chain: each has the one before as its parent, and the first has null.
  // `created_at` grows by one per card to keep the order, so three questions at 1000 get 1000,
  // 1001 and 1002. It must follow the spread of `times`, which would otherwise overwrite it.
  const cards = questions.map(({ text }, index) => ({
    id: ids[index],
    canvas_id: canvasId,
    parent_id: ids[index - 1] ?? null,
    ...times,
    created_at: at + index,
    user_message: text,
    assistant_message: answers[index]?.text ?? "",
    status: "done",
    model: "gpt-5.5-codex",
    provider_id: codexAgentProviderId,
    usage_json: JSON.stringify({ _mos_history_import: true }),
  }));
  // The canvas goes first because the cards refer to it. An error ends the import before the
  // agents learn of the canvas.
  for (const [table, rows] of [
    ["canvases", [{ id: canvasId, title: session.title, ...times }]],
    ["nodes", cards],
  ] as const) {
    const { error } = await client.from(table).insert(rows);
    if (error) throw new Error(error.message);
  }
  agents.canvases.set(canvasId, { id: canvasId, engine: "codex", directory: session.directory });
  // The last card, from which the conversation goes on.
  return { canvasId, nodeId: ids.at(-1) };
};
