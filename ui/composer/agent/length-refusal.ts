import { pickText } from "#engine/language/language-store.ts";
import { maxRemoteTextLength } from "#engine/remote/commands/envelope.ts";

/** Why a computer would not take a message of this length; null when it does. */
export const lengthRefusal = (content: string): string | null =>
  content.length <= maxRemoteTextLength
    ? null
    : pickText(
        `消息最多 ${maxRemoteTextLength} 字符。`,
        `Messages may contain up to ${maxRemoteTextLength} characters.`,
      );
