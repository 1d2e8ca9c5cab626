/*
 * Shows a memory file for editing and requests its saving. The draft belongs to the panel and not
 * to this component: a change goes out through `setContent`, and the panel's `content` is handed
 * to `useFieldText` together with the field.
 */
import { useRef } from "react";
import { useLanguage } from "#engine/language/use-language.ts";
import { useFieldText } from "#ui/shared/use-field-text.ts";
import type { ClaudePanel } from "../use-claude-panel.ts";
import { revealPart } from "./reveal-part.ts";

/** The computer refuses a file that has changed there since it was read. */
export const MemoryEditor = ({ answered, busy, confirmation, content, setContent, request }: ClaudePanel) => {
  const { t } = useLanguage();
  const field = useRef<HTMLTextAreaElement>(null);
  useFieldText(field, content);
  // Target and revision come from the last answer, not from the last press. If "a.md" is open and
  // reading "b.md" fails, a save still goes to "a.md" with the revision of "a.md".
  const { target } = answered.command;
  const { revision } = answered.result;
  return (
    <div ref={revealPart} className="memory-editor">
      <label className="panel-field">
        <span>{target}</span>
        <textarea
          ref={field}
          className="text-field is-code"
          aria-label={t("记忆内容", "Memory content")}
          spellCheck={false}
          // What is typed while it is being saved would go with the editor.
          readOnly={busy || confirmation !== null}
          onChange={(event) => setContent(event.target.value)}
        />
      </label>
      <footer className="panel-foot">
        <button
          type="button"
          className="button button-ink"
          disabled={busy}
          onClick={() => request({ action: "save", target, content, revision })}
        >
          {t("保存", "Save")}
        </button>
      </footer>
    </div>
  );
};
