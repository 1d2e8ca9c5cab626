/*
 * Shows the dialog in which one of the user's own providers is made or changed. The form starts
 * from firstForm, and useProviderEditor holds its state from then on. The fields report edits
 * through change, and both save buttons run saveProviderForm, one of them with a connection test
 * to follow.
 */
import { useLanguage } from "#engine/language/use-language.ts";
import { StatusLine } from "#ui/shared/controls/status-line.tsx";
import { useKeptDisabled } from "#ui/shared/controls/use-kept-disabled.ts";
import { Dialog } from "#ui/shared/dialog/dialog.tsx";
import { leaveText } from "#ui/store/app-store.ts";
import { ProviderFields } from "./provider-fields.tsx";
import type { ProviderForm } from "./provider-form.ts";
import { useProviderEditor } from "./use-provider-editor.ts";
import "./provider-editor.css";

interface ProviderEditorProps {
  readonly firstForm: ProviderForm;
  /** Without an id when nothing was ever saved. */
  readonly onClose: (providerId: string | undefined) => void;
}

/** Makes or changes one of the user's own providers. */
export const ProviderEditor = ({ firstForm, onClose }: ProviderEditorProps) => {
  const { t } = useLanguage();
  const { form, unsaved, work, status, change, saveProviderForm } = useProviderEditor(firstForm);
  // Any work counts here, a test included, whereas Close and the lock of the dialog look at saving
  // alone.
  const testDisabled = useKeptDisabled(work !== null);
  const saveDisabled = useKeptDisabled(work !== null);
  // Hands back the id that the form has now, not the one it opened with: a new provider gets its
  // id during the first save, and the section needs it to find the row. The closing goes to
  // leaveText as a callback, along with whether anything is unsaved.
  const close = (): void => leaveText(unsaved, () => onClose(form.id));
  return (
    <Dialog
      className="provider-editor"
      level="settings"
      title={form.id ? t("编辑 Provider", "Edit provider") : t("新增 Provider", "Add provider")}
      // A test does not hold the user: all is saved by then, and a silent provider takes a minute.
      locked={work === "saving"}
      unsaved={unsaved}
      onClose={close}
    >
      <ProviderFields form={form} change={change} />
      <div className="provider-editor-footer">
        {work && <span className="ferry-line" />}
        <StatusLine {...status} />
        <div className="provider-editor-actions">
          <button type="button" className="button" disabled={work === "saving"} onClick={close}>
            {t("关闭", "Close")}
          </button>
          <button type="button" className="button button-line" onClick={() => saveProviderForm(true)} {...testDisabled}>
            {t("保存并测试连接", "Save and test connection")}
          </button>
          <button type="button" className="button button-ink" onClick={() => saveProviderForm(false)} {...saveDisabled}>
            {t("保存", "Save")}
          </button>
        </div>
      </div>
    </Dialog>
  );
};
