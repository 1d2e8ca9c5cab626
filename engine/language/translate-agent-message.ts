import type { Language } from "#engine/shared/language-choice.ts";
import { agentMessageTranslations, importRefusalMessages } from "./agent-messages.ts";

/**
 * Agents write Chinese, some messages with the English behind it. They are stored as they came and translated where
 * they are shown. Text that the table does not know passes through.
 */
export const translateAgentMessage = (text: string, language: Language): string => {
  const message = matchImportRefusal(text) ?? text;
  if (language !== "en") return message.replace(bilingualCredentialError, chineseCredentialError);
  return longestFirst.reduce((result, [chinese, english]) => result.replaceAll(chinese, english), message);
};

/** The refusal in its Chinese form, whichever language and wrapping it arrived in. */
const matchImportRefusal = (text: string): string | null => {
  const bare = text
    .trim()
    .replace(/^Error invoking remote method (["'])codex:importSession\1:\s*/, "")
    .replace(/^Error:\s*/, "")
    .replace(/[。.]$/, "");
  return importRefusals.get(bare) ?? null;
};

export const isImportRefusal = (text: string): boolean => matchImportRefusal(text) !== null;

const chineseCredentialError = "Claude Code 的凭据被服务端拒绝，请重新登录";
const bilingualCredentialError = `${chineseCredentialError} / Claude Code credentials were rejected by the server; sign in again`;

/** Whole messages before their parts. The sort is stable: equal lengths keep the order of the table. */
const longestFirst = agentMessageTranslations.toSorted(([a], [b]) => b.length - a.length);

const importRefusals: ReadonlyMap<string, string> = new Map(
  agentMessageTranslations
    .filter(([chinese]) => importRefusalMessages.includes(chinese))
    .flatMap(([chinese, english]) => [
      [chinese, chinese],
      [english.replace(/\.$/, ""), chinese],
    ]),
);
