/*
 * Keeps the text being typed apart from the term that is in force. Typing changes only local
 * state; submitting passes the trimmed text to `show`, which begins a new list, and the term in
 * force is then displayed below the field.
 */
import { useState } from "react";
import { useLanguage } from "#engine/language/use-language.ts";
import { SearchField } from "#ui/shared/panel/search-field.tsx";
import type { CodexSessions } from "./use-codex-sessions.ts";

/** The computer does the searching, so it waits for a press. */
export const SessionSearch = ({ listing, task, show, refresh }: CodexSessions) => {
  const { t } = useLanguage();
  const [text, setText] = useState(listing.searchTerm);
  // Asks for a new list only if a search is in force. Text that was never submitted is just
  // emptied.
  const clear = (): void => {
    setText("");
    if (listing.searchTerm) show({ searchTerm: "" });
  };
  return (
    <>
      <form
        className="panel-tools"
        onSubmit={(event) => {
          // Keeps the browser from submitting the form and loading the page anew.
          event.preventDefault();
          if (task !== null) return;
          const searchTerm = text.trim();
          // The same term again, such as " tides " after "tides", counts as a refresh. That leaves
          // the present list on screen while the computer answers, whereas `show` would empty it
          // first.
          if (searchTerm === listing.searchTerm) refresh();
          else show({ searchTerm });
        }}
      >
        <SearchField
          aria-label={t("搜索 Codex 会话标题", "Search Codex session titles")}
          placeholder={t("搜索会话标题…", "Search session titles…")}
          maxLength={500}
          value={text}
          disabled={task !== null}
          onChange={({ target }) => setText(target.value)}
        />
        <button type="submit" className="button" disabled={task !== null}>
          {t("搜索", "Search")}
        </button>
        {(text || listing.searchTerm) && (
          <button type="button" className="button" disabled={task !== null} onClick={clear}>
            {t("清空", "Clear")}
          </button>
        )}
      </form>
      <p className="panel-note">
        {t(
          "按标题关键词搜索，忽略大小写；不搜索聊天正文。",
          "Search title keywords (case-insensitive), not conversation text.",
        )}
      </p>
      {listing.searchTerm && (
        <p className="panel-note">
          {t("当前搜索：", "Current search: ")}
          {listing.searchTerm}
        </p>
      )}
    </>
  );
};
