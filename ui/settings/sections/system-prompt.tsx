/*
 * Lets the user edit the system prompt as a draft with its own Save button. The stored prompt
 * feeds the draft, typing goes to draft.type, and DraftForm draws the button and status. The
 * textarea has no value prop: the draft's text reaches it through useFieldText and its ref, and
 * useFittedHeight gets the same pair.
 */
import { useId, useRef } from "react";
import { translateError } from "#engine/language/translate-error.ts";
import { useLanguage } from "#engine/language/use-language.ts";
import { useFieldText } from "#ui/shared/use-field-text.ts";
import { useFittedHeight } from "#ui/shared/use-fitted-height.ts";
import { useAppStore } from "#ui/store/app-store.ts";
import { DraftForm } from "./draft-form.tsx";
import { useSettingDraft } from "./use-setting-draft.ts";

export const SystemPrompt = () => {
  const { t } = useLanguage();
  const id = useId();
  const stored = useAppStore(({ settings }) => settings?.systemPrompt ?? "");
  const draft = useSettingDraft(stored, {
    // Trimming only tests whether there is any text; what is saved keeps its outer spaces, so " Be
    // brief. " is stored as typed.
    patchOf: (text) => (text.trim() && text !== stored ? { systemPrompt: text } : null),
    failureText: (error) => t("✗ 保存失败:", "✗ Save failed: ") + translateError(error),
  });
  const field = useRef<HTMLTextAreaElement>(null);
  useFieldText(field, draft.text);
  useFittedHeight(field, draft.text);
  return (
    <>
      <h4>
        <label htmlFor={id}>
          {t("系统提示词（适用于 Chat 和 Codex）", "System prompt (applies to Chat and Codex)")}
        </label>
      </h4>
      <DraftForm className="system-prompt" draft={draft}>
        <textarea
          ref={field}
          id={id}
          className="text-field"
          rows={4}
          placeholder={t("(可选)例如:回答保持简洁,中文优先。", "(Optional) Example: Keep answers concise.")}
          onChange={({ target }) => draft.type(target.value)}
        />
      </DraftForm>
    </>
  );
};
