/*
 * Turns events of the database channel "notices" into pushes to the phones of one account. An
 * event carries only a table, a user and an id; `tell` picks `endedTurn` or `newQuestions` to read
 * the row and build notices, and `send` delivers each to the devices that want it. The sender
 * keeps two pieces of state in memory: the push service, which is set after the start, and the ids
 * of questions already told.
 */
import { fieldsOf, listOf, textOf } from "#emulators/models/read-json.ts";
import {
  type ConversationMode,
  conversationModeOf,
  isHistoryImport,
  noticeText,
  type OriginPlatform,
  originPlatformOf,
} from "#engine/notices/conversation-notice.ts";
import { noticePreview } from "#engine/notices/notice-preview.ts";
import type { Database } from "../backend-types.ts";

/** The push services of the phones' makers: false when they do not know the token any more. */
export type PushService = (token: string, message: PushedMessage) => boolean;

export interface PushedMessage {
  readonly title: string;
  readonly body: string;
  readonly silent: boolean;
  readonly data: Readonly<Record<string, string>>;
}

export interface NoticeSender {
  /** Null while there are no phones to reach. */
  pushService: PushService | null;
}

/**
 * Everything here except `body` goes into the push's data as it is. `requestId` is set only for
 * questions.
 */
interface Notice {
  readonly userId: string;
  readonly nodeId: string;
  readonly canvasId: string;
  readonly kind: "done" | "error" | "input";
  readonly requestId?: string;
  readonly conversationMode: ConversationMode;
  readonly originPlatform: OriginPlatform;
  readonly body: string;
}

/** Sends a push to an account's phones when a turn of theirs has ended, and when an agent asks something. */
export const startNoticeSender = async (database: Database): Promise<NoticeSender> => {
  const sender: NoticeSender = { pushService: null };
  // Lives as long as this sender. A new one starts empty, so a question still pending is told
  // again at the next report.
  const asked = new Set<string>();

  const tell = async (event: string): Promise<void> => {
    const { pushService } = sender;
    // Events that arrive without a push service are dropped, not queued. Their questions are not
    // noted as asked either, so a later report can still tell them.
    if (!pushService) return;
    const { table, userId, id } = fieldsOf(JSON.parse(event));
    // Any table other than "nodes" is treated as a report from a computer, with `id` naming the
    // device.
    const find = table === "nodes" ? endedTurn : newQuestions(asked);
    for (const notice of await find(database, textOf(userId), textOf(id))) await send(database, pushService, notice);
  };
  await database.listen("notices", (event) => {
    // The catch belongs to one event: malformed JSON or a failed query is logged, and later events
    // are still handled.
    tell(event).catch((error: unknown) => console.error("The emulated backend could not send a notice", error));
  });
  return sender;
};

/**
 * The queries run as the service and not as the account, so each select has to name the user in
 * its own condition.
 */
const itself = { role: "service_role" } as const;

type FindNotices = (database: Database, userId: string, id: string) => Promise<readonly Notice[]>;

const endedTurn: FindNotices = async (database, userId, nodeId) => {
  const query = `select canvas_id, status, assistant_message, provider_id, usage_json
    from public.nodes where user_id = $1 and id = $2`;
  const { rows } = await database.as(itself, (sql) => sql.query<Record<string, string>>(query, [userId, nodeId]));
  return rows.flatMap(({ canvas_id, status, assistant_message = "", provider_id, usage_json }) => {
    // Any status but "done" counts as an error, so this relies on events coming only for turns
    // that have ended.
    const kind = status === "done" ? "done" : "error";
    const body = noticePreview(assistant_message);
    // A note is a card without a turn, and an empty answer is no news.
    if (!provider_id || (kind === "done" && !body) || isHistoryImport(usage_json, provider_id, false)) return [];
    const modes = { conversationMode: conversationModeOf(provider_id), originPlatform: originPlatformOf(usage_json) };
    return { userId, nodeId, canvasId: textOf(canvas_id), kind, body, ...modes };
  });
};

/** Each is told once, however often the computer reports it. */
const newQuestions =
  (asked: Set<string>): FindNotices =>
  async (database, userId, deviceId) => {
    const query =
      "select snapshot -> 'questions' as sets from public.remote_agent_devices where user_id = $1 and id = $2";
    const { rows } = await database.as(itself, (sql) => sql.query(query, [userId, deviceId]));
    return listOf(rows[0]?.sets).flatMap((set) => {
      const { id, nodeId, canvasId, status, questions } = fieldsOf(set);
      const requestId = textOf(id);
      // There is no `await` between this check and the `add`, so two overlapping reports cannot
      // both tell the same question. The id is noted before sending, so a push that fails is not
      // repeated.
      if (status !== "pending" || asked.has(requestId)) return [];
      asked.add(requestId);
      // Only the first question of a set is quoted, even if the set holds several.
      const body = noticePreview(textOf(fieldsOf(listOf(questions)[0]).question));
      const modes = { conversationMode: "codex", originPlatform: "desktop" } as const;
      return { userId, nodeId: textOf(nodeId), canvasId: textOf(canvasId), kind: "input", requestId, body, ...modes };
    });
  };

interface Device {
  readonly token: string;
  readonly sound: boolean;
  readonly language: string;
  readonly desktop_chat_notifications: boolean;
  readonly desktop_codex_notifications: boolean;
}

/**
 * Devices are served one after another. A refused token gets `invalidated_at`, which the query
 * excludes, so later notices skip that phone.
 */
const send = async (database: Database, pushService: PushService, notice: Notice): Promise<void> => {
  const query = "select * from public.push_devices where user_id = $1 and invalidated_at is null";
  const { rows } = await database.as(itself, (sql) => sql.query<Device>(query, [notice.userId]));
  for (const device of rows.filter((each) => isWanted(each, notice))) {
    if (pushService(device.token, messageFor(device, notice))) continue;
    const refuse = "update public.push_devices set invalidated_at = now() where token = $1";
    await database.as(itself, (sql) => sql.query(refuse, [device.token]));
  }
};

/**
 * Turns begun on a phone are always told. The device's two switches apply only to the rest: a
 * Codex notice follows `desktop_codex_notifications`, any other follows
 * `desktop_chat_notifications`.
 */
const isWanted = (device: Device, { originPlatform, conversationMode }: Notice): boolean => {
  if (originPlatform === "mobile") return true;
  return conversationMode === "codex" ? device.desktop_codex_notifications : device.desktop_chat_notifications;
};

/**
 * An error without a message has an empty `body`: the push then shows the notice text in its
 * place, and `data` gets no `body` key, because spreading an empty string adds nothing. Every
 * language but "en" gets the other wording.
 */
const messageFor = ({ language, sound }: Device, { body, ...notice }: Notice): PushedMessage => {
  const text = noticeText(notice.kind, language === "en");
  return {
    title: `Mossferry · ${text}`,
    body: body || text,
    silent: !sound,
    data: { ...notice, ...(body && { body }) },
  };
};
