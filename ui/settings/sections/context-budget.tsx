/*
 * Lets the user edit the token budget as text and save it as a number. The stored number becomes
 * the draft's starting text, patchOf decides on each render whether the typed text is worth
 * saving, and DraftForm draws the button and status from that draft.
 */
import { useId } from "react";
import { useLanguage } from "#engine/language/use-language.ts";
import { useAppStore } from "#ui/store/app-store.ts";
import { DraftForm } from "./draft-form.tsx";
import { useSettingDraft } from "./use-setting-draft.ts";

/**
 * Serves both as the input's min and in patchOf; only patchOf blocks a save, as the form is
 * noValidate.
 */
const leastBudget = 2_000;

export const ContextBudget = () => {
  const { t } = useLanguage();
  const id = useId();
  const stored = useAppStore(({ settings }) => settings?.contextTokenBudget);
  const draft = useSettingDraft(String(stored ?? ""), {
    // Number("") is 0 and "1e3" is 1000, both under the least; "2000.5" is no integer, and the
    // stored budget itself would change nothing.
    patchOf: (text) => {
      const budget = Number(text);
      return Number.isSafeInteger(budget) && budget >= leastBudget && budget !== stored
        ? { contextTokenBudget: budget }
        : null;
    },
    failureText: () => t("✗ 上下文预算保存失败，请重试。", "✗ Could not save the context budget. Please retry."),
  });
  return (
    <>
      <h4>
        <label htmlFor={id}>
          {t(
            "上下文 token 预算(估算,超出时自动裁剪最早的轮次)",
            "Context token budget (oldest turns are trimmed when exceeded)",
          )}
        </label>
      </h4>
      <DraftForm className="context-budget" draft={draft}>
        <input
          id={id}
          className="text-field figures"
          type="number"
          inputMode="numeric"
          min={leastBudget}
          step={1_000}
          value={draft.text}
          onChange={({ target }) => draft.type(target.value)}
        />
      </DraftForm>
    </>
  );
};
