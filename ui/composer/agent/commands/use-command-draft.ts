import type { CommandDraft } from "#ui/agent/slash/use-slash-commands.tsx";
import { currentDraftKey } from "#ui/store/account/attachment-drafts.ts";
import { useAppStore } from "#ui/store/app-store.ts";
import { draftText, setDraftText, useDraft } from "../../draft/drafts.ts";

export const useCommandDraft = (): CommandDraft => {
  const key = useAppStore(currentDraftKey);
  return {
    key,
    text: useDraft((text) => (text.trimStart().startsWith("/") ? text : "")),
    read: () => draftText(key),
    write: (text) => setDraftText(key, text),
  };
};
