/*
 * Wraps a field in a form whose button and status line are driven by a SettingDraft. The draft
 * decides whether saving is possible and does it; the form only passes the submit on, whether it
 * came from the button or from Enter in an input.
 */
import type { ReactNode } from "react";
import { useLanguage } from "#engine/language/use-language.ts";
import { StatusLine } from "#ui/shared/controls/status-line.tsx";
import { useKeptDisabled } from "#ui/shared/controls/use-kept-disabled.ts";
import type { SettingDraft } from "./use-setting-draft.ts";
import "./draft-form.css";

interface DraftFormProps {
  readonly draft: SettingDraft;
  readonly className: string;
  /** The field. */
  readonly children: ReactNode;
}

/** A field with its Save button, and how the save went. */
export const DraftForm = ({ draft, className, children }: DraftFormProps) => {
  const { t } = useLanguage();
  const disabled = useKeptDisabled(!draft.canSave);
  return (
    <form
      className={`draft-form ${className}`}
      noValidate
      onSubmit={(event) => {
        // Without this the browser would submit the form itself and load a page.
        event.preventDefault();
        void draft.save();
      }}
    >
      {children}
      <button type="submit" className="button button-ink" {...disabled}>
        {draft.saving ? t("保存中…", "Saving…") : t("保存", "Save")}
      </button>
      <StatusLine text={draft.status} />
    </form>
  );
};
