import { useId, useLayoutEffect, useRef } from "react";
import { useLanguage } from "#engine/language/use-language.ts";
import { useBackPress } from "#ui/shared/use-back-press.ts";
import { useEscape } from "#ui/shared/use-escape.ts";
import { StatusLine } from "../controls/status-line.tsx";
import { TitleBar } from "../controls/title-bar.tsx";
import { ProviderFields } from "./provider-fields.tsx";
import type { ProviderForm } from "./provider-form.ts";
import { useProviderEditor } from "./use-provider-editor.ts";
import "./provider-editor.css";

interface ProviderEditorProps {
  readonly firstForm: ProviderForm;
  /** Without an id when nothing was ever saved. */
  readonly onClosed: (providerId: string | undefined) => void;
}

/** Makes or changes one of the user's own providers. */
export const ProviderEditor = ({ firstForm, onClosed }: ProviderEditorProps) => {
  const { t } = useLanguage();
  const titleId = useId();
  const dialog = useRef<HTMLDialogElement>(null);
  const { form, work, status, change, saveProviderForm } = useProviderEditor(firstForm);

  // A test does not hold the user: all is saved by then, and a silent provider takes a minute.
  const close = (): void => {
    if (work !== "saving") dialog.current?.close();
  };
  useBackPress(true, close);
  // The key itself: a second Escape closes a dialog even when its "cancel" is prevented.
  useEscape("over-panel", close);
  useLayoutEffect(() => dialog.current?.showModal(), []);

  return (
    <dialog
      ref={dialog}
      className="provider-editor"
      aria-labelledby={titleId}
      onCancel={(event) => work === "saving" && event.preventDefault()}
      onClose={() => onClosed(form.id)}
    >
      <TitleBar
        id={titleId}
        title={form.id ? t("编辑 Provider", "Edit provider") : t("新增 Provider", "Add provider")}
        onClose={close}
      />
      <ProviderFields form={form} change={change} />
      <div className="provider-editor-footer">
        {work && <span className="ferry-line" />}
        <StatusLine {...status} />
        <div className="provider-editor-actions">
          <button type="button" className="button" disabled={work === "saving"} onClick={close}>
            {t("关闭", "Close")}
          </button>
          <button
            type="button"
            className="button button-line"
            disabled={work !== null}
            onClick={() => saveProviderForm(true)}
          >
            {t("保存并测试连接", "Save and test connection")}
          </button>
          <button
            type="button"
            className="button button-ink"
            disabled={work !== null}
            onClick={() => saveProviderForm(false)}
          >
            {t("保存", "Save")}
          </button>
        </div>
      </div>
    </dialog>
  );
};
