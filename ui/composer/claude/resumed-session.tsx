/*
 * Shows the title and directory of the session that the next message will continue, with a button
 * that drops the choice by setting the session of the next message to null. The button is disabled
 * while a message is being sent.
 */
import { useLanguage } from "#engine/language/use-language.ts";
import type { ClaudeSessionEntry } from "#ui/agent/sessions/claude/claude-session-records.ts";
import { ActionIcon } from "#ui/shared/icons/action-icon.tsx";
import { useIsSending } from "../draft/draft-store.ts";
import { changeNextMessage } from "./claude-choices.ts";

/** With which of the computer's own sessions a new canvas goes on. */
export const ResumedSession = ({ session }: { readonly session: ClaudeSessionEntry }) => {
  const { t } = useLanguage();
  // Used both as title and as accessible name, because the button holds only an icon and would
  // otherwise have no text to announce.
  const clear = t("取消选择会话", "Clear selected session");
  return (
    <div className="composer-row">
      <div className="composer-fact">
        <p className="one-line" title={session.title}>
          {t("继续 Session", "Continue session")}: <b>{session.title}</b>
        </p>
        <p className="one-line" title={session.directory}>
          {session.directory}
        </p>
      </div>
      <button
        type="button"
        className="icon-button"
        aria-label={clear}
        title={clear}
        disabled={useIsSending()}
        onClick={() => changeNextMessage({ session: null })}
      >
        <ActionIcon kind="close" />
      </button>
    </div>
  );
};
