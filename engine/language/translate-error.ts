import { accountChangedFailure, messageOf, requestTimedOut, secureStorageFailures } from "#engine/shared/errors.ts";
import type { FailureTable } from "#engine/shared/failures.ts";
import type { Language } from "#engine/shared/language-choice.ts";
import { accountFailures } from "./failures/account-failures.ts";
import { attachmentFailures } from "./failures/attachment-failures.ts";
import { codebaseFailures } from "./failures/codebase-failures.ts";
import { desktopFailures } from "./failures/desktop-failures.ts";
import { dictationFailures } from "./failures/dictation-failures.ts";
import { createFailureTranslator } from "./failures/failure-translator.ts";
import { providerFailures } from "./failures/provider-failures.ts";
import { remoteFailures } from "./failures/remote-failures.ts";
import { syncFailures } from "./failures/sync-failures.ts";
import { turnFailures } from "./failures/turn-failures.ts";
import { updateFailures } from "./failures/update-failures.ts";
import { voiceFailures } from "./failures/voice-failures.ts";
import { workspaceFailures } from "./failures/workspace-failures.ts";
import { getLanguage } from "./language-store.ts";
import { describeServiceError } from "./service-errors.ts";
import { translateSyncMessage } from "./sync-messages.ts";
import { translateAgentMessage } from "./translate-agent-message.ts";

/** A new table of failures takes effect here. */
const failureTables: readonly FailureTable[] = [
  accountFailures,
  attachmentFailures,
  codebaseFailures,
  desktopFailures,
  dictationFailures,
  providerFailures,
  remoteFailures,
  secureStorageFailures,
  { accountChangedFailure, requestTimedOut },
  syncFailures,
  turnFailures,
  updateFailures,
  voiceFailures,
  workspaceFailures,
];

/**
 * Why something failed, in the reader's language: for every error and every stored failure text that the interface shows,
 * wherever it comes from. What nobody has translated stays as it is.
 */
export const translateError = (error: unknown): string => translateErrorText(messageOf(error), getLanguage());

export const translateErrorText = (text: string, language: Language): string => {
  // First, as long as the words are the system's own.
  const described = describeServiceError(text, language);
  // Before the failures, as a half of such a pair may also be one of them.
  const ownMessage = translateOwnFailures(pickFromPair(described, language), language);
  const agentMessage = translateAgentMessage(ownMessage, language);
  return pickFromPair(translateSyncMessage(agentMessage, language), language);
};

const translateOwnFailures = createFailureTranslator(failureTables);

/** "中文 / English", on a line or after a colon of its own, perhaps with a colon and the reason behind it. */
const pair =
  /(?<=^|\n|[:：] ?)(?! )([^\n:：]*[\u4e00-\u9fff][^\n:：]*?) \/ ((?:\([^()\n]*\)|(?!: )[^()\n\u4e00-\u9fff])+)(?=: |\n|$)/g;

const pickFromPair = (text: string, language: Language): string => text.replace(pair, language === "en" ? "$2" : "$1");
