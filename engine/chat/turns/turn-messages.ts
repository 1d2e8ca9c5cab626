import type { LoadedAttachment } from "#engine/context/attachments/attachment-store.ts";
import type { AttachmentMeta } from "#engine/store/records/attachment-record.ts";
import type { ChatMessage, MessagePart } from "../client/model-turn.ts";

/** An attachment in a turn. Without its data, an image or PDF only counts. */
export type TurnAttachment =
  | LoadedAttachment
  | { readonly kind: "image" | "pdf"; readonly name: string; readonly mediaType: string; readonly data?: undefined };

export interface PastTurn {
  readonly userMessage: string;
  readonly assistantMessage: string;
  readonly attachments?: readonly TurnAttachment[];
}

export interface Conversation {
  readonly systemPrompt?: string;
  /** Oldest first. */
  readonly turns: readonly PastTurn[];
  /** How many turns before these are left out already. */
  readonly omittedTurns?: number;
  readonly newUserMessage: string;
  readonly newUserAttachments?: readonly TurnAttachment[];
  readonly maxInputTokens?: number;
}

export interface BuiltMessages {
  readonly messages: readonly ChatMessage[];
  /** How many of the given turns, from the oldest, did not fit. */
  readonly droppedTurns: number;
  readonly estimatedTokens: number;
}

const defaultMaxInputTokens = 60_000;

/** The instructions, as many of the latest turns as fit, and the new message, which is never cut. */
export const buildChatMessages = ({
  systemPrompt = "",
  turns,
  omittedTurns = 0,
  newUserMessage,
  newUserAttachments = [],
  maxInputTokens = defaultMaxInputTokens,
}: Conversation): BuiltMessages => {
  const instructions = systemPrompt.trim();
  let estimatedTokens =
    estimateTokens(instructions) + estimateTokens(newUserMessage) + estimatePartTokens(newUserAttachments);
  let droppedTurns = turns.length;
  // No turn is kept beyond one that does not fit, so that the conversation has no gap.
  for (const turn of turns.toReversed()) {
    const tokens = estimateTurnTokens(turn);
    if (estimatedTokens + tokens > maxInputTokens) break;
    estimatedTokens += tokens;
    droppedTurns -= 1;
  }

  const messages: ChatMessage[] = [];
  if (instructions) messages.push({ role: "system", content: instructions });
  const omitted = omittedTurns + droppedTurns;
  if (omitted > 0) {
    messages.push({ role: "system", content: `(注:因上下文长度限制,此前还有 ${omitted} 轮更早的对话已被省略。)` });
  }
  for (const { userMessage, assistantMessage, attachments } of turns.slice(droppedTurns)) {
    const userContent = buildUserContent(userMessage, attachments);
    // Some vendors refuse the whole conversation for one blank text.
    if (typeof userContent !== "string" || userContent.trim()) messages.push({ role: "user", content: userContent });
    if (assistantMessage.trim()) messages.push({ role: "assistant", content: assistantMessage });
  }
  messages.push({ role: "user", content: buildUserContent(newUserMessage, newUserAttachments) });
  return { messages, droppedTurns, estimatedTokens };
};

const estimateTurnTokens = ({ userMessage, assistantMessage, attachments }: PastTurn): number =>
  estimateTokens(userMessage) + estimateTokens(assistantMessage) + estimatePartTokens(attachments);

/** One token for each East Asian character, and one for every four others. */
export const estimateTokens = (text: string): number => {
  let wide = 0;
  let others = 0;
  // By index: every message walks its whole conversation, and a text's iterator takes several times as long.
  for (let index = 0; index < text.length; index += 1) {
    const code = text.codePointAt(index) ?? 0;
    if (code > 0xffff) index += 1;
    if (isWide(code)) wide += 1;
    else others += 1;
  }
  return wide + Math.ceil(others / 4);
};

/** Han, kana and what stands with them; Hangul; the compatibility ideographs. */
const isWide = (code: number): boolean =>
  (code >= 0x2e80 && code <= 0x9fff) || (code >= 0xac00 && code <= 0xd7af) || (code >= 0xf900 && code <= 0xfaff);

const estimatePartTokens = (attachments: readonly TurnAttachment[] = []): number =>
  attachments.reduce(
    (sum, attachment) => sum + (attachment.kind === "text" ? estimateTokens(attachment.text) + 20 : 1_000),
    0,
  );

/** The text alone, or the attachments with the text after them. */
const buildUserContent = (text: string, attachments: readonly TurnAttachment[] = []): ChatMessage["content"] => {
  if (attachments.length === 0) return text;
  const parts = attachments.flatMap((attachment): readonly MessagePart[] => {
    if (attachment.kind === "text") {
      return [{ type: "text", text: `【附件文件:${attachment.name}】\n${attachment.text}\n【附件结束】` }];
    }
    const { data, mediaType, name: filename } = attachment;
    return data ? [{ type: "file", data, mediaType, filename }] : [];
  });
  return text.trim() ? [...parts, { type: "text", text }] : parts;
};

/** Costs as much as the attachment will, as far as that is known before it is read. */
export const attachmentCostStub = ({ kind, name, mediaType, size }: AttachmentMeta): TurnAttachment =>
  kind === "text" ? { kind, name, mediaType, text: "x".repeat(Math.min(size, 4_096)) } : { kind, name, mediaType };

/** Stands for an older attachment that there is no room to load. */
export const attachmentPlaceholder = ({ name }: AttachmentMeta): TurnAttachment => ({
  kind: "text",
  name,
  mediaType: "text/plain",
  text: `（移动端为控制内存，未重复载入这份较早附件的内容：${name}）`,
});

export const totalAttachmentBytes = (attachments: readonly AttachmentMeta[]): number =>
  attachments.reduce((sum, { size }) => sum + size, 0);
