/*
 * Lays out the inputs of a provider form and turns edits into changes of that form. It keeps no
 * state of its own: values come from form, and edits go back through change as partial forms,
 * except that choosing a vendor sends a whole form filled in anew. Field wraps the controls and
 * hands them the ids that tie them to label and note. The key has a component to itself, because
 * its texts depend on whether a key is stored or marked for removal.
 */
import { type ChangeEvent, type ReactNode, useId } from "react";
import { useLanguage } from "#engine/language/use-language.ts";
import { isProviderType } from "#engine/models/provider-types.ts";
import { NativeSelect } from "../controls/native-select.tsx";
import { withPreset } from "./provider-form.ts";
import { providerPresets, providerProtocols } from "./provider-presets.ts";
import type { ProviderEditing } from "./use-provider-editor.ts";

type FieldsProps = Pick<ProviderEditing, "form" | "change">;

export const ProviderFields = ({ form, change }: FieldsProps) => {
  const { t } = useLanguage();
  // Attributes shared by the plain text fields. textOf("baseUrl") shows form.baseUrl and, on
  // typing, sends a change with baseUrl alone, which the hook merges over the current form. The
  // text goes on as typed; trimming and splitting wait for checkProviderForm, so a half-typed line
  // is not altered under the cursor.
  const textOf = (field: "name" | "baseUrl" | "modelsText" | "reasoningEffortsText") => ({
    className: "text-field",
    value: form[field],
    onChange: ({ target }: ChangeEvent<HTMLInputElement | HTMLTextAreaElement>) => change({ [field]: target.value }),
  });
  return (
    <div className="panel-body provider-fields">
      <Field label={t("服务商(预设仅预填表单,所有字段可改)", "Vendor (presets only prefill the editable fields)")}>
        {(names) => (
          <NativeSelect
            {...names}
            value={form.vendor}
            onChange={({ target }) => change(withPreset(form, target.value))}
          >
            {providerPresets.map(({ id, label }) => (
              <option key={id} value={id}>
                {t(...label)}
              </option>
            ))}
          </NativeSelect>
        )}
      </Field>
      <Field
        label={t(
          "API 协议(自定义服务商时按其兼容的请求格式选择)",
          "API protocol (choose the request format supported by the vendor)",
        )}
      >
        {(names) => (
          <NativeSelect
            {...names}
            value={form.type}
            onChange={({ target: { value } }) => isProviderType(value) && change({ type: value })}
          >
            {Object.entries(providerProtocols).map(([type, { label }]) => (
              <option key={type} value={type}>
                {t(...label)}
              </option>
            ))}
          </NativeSelect>
        )}
      </Field>
      <Field label={t("名称", "Name")}>
        {(names) => (
          <input {...names} {...textOf("name")} placeholder={t("显示名称", "Display name")} autoComplete="off" />
        )}
      </Field>
      <Field label="Base URL">
        {(names) => (
          <input
            {...names}
            {...textOf("baseUrl")}
            {...verbatim}
            inputMode="url"
            placeholder={t(...providerProtocols[form.type].baseUrlPlaceholder)}
          />
        )}
      </Field>
      <KeyField form={form} change={change} />
      <Field label={t("模型列表(每行一个,可自由增删)", "Model list (one per line)")}>
        {(names) => <textarea {...names} {...textOf("modelsText")} {...verbatim} rows={4} />}
      </Field>
      <Field
        label={t(
          "自定义模型推理档位（可选，每行：模型 ID = 档位列表）",
          "Custom model reasoning levels (optional; one model-id = levels per line)",
        )}
        note={t(
          "内置已知模型无需填写。未知模型声明后才显示下拉框；OpenAI-compatible/Ollama 发送 reasoning_effort，Anthropic 按 adaptive、Google 按模型 ID 映射。",
          "Known models need no entry. Unknown models get a dropdown after declaration; compatible/Ollama sends reasoning_effort, Anthropic uses adaptive, and Google maps by model ID.",
        )}
      >
        {(names) => (
          <textarea
            {...names}
            {...textOf("reasoningEffortsText")}
            {...verbatim}
            rows={2}
            placeholder="my-model = off, low, medium, high"
          />
        )}
      </Field>
    </div>
  );
};

/** A phone's keyboard would make "Gpt" of "gpt". */
const verbatim = { autoCapitalize: "none", autoComplete: "off", autoCorrect: "off", spellCheck: false } as const;

/**
 * A stored key is known here by hasKey alone, so the input shows nothing but what the user has
 * typed. Typing sets clearKey back to false, and the removal button empties the text as it flips
 * clearKey. Thus a typed key and a mark for removal do not stand together.
 */
const KeyField = ({ form: { apiKey, hasKey, clearKey }, change }: FieldsProps) => {
  const { t } = useLanguage();
  const texts = {
    none: {
      placeholder: t("sk-…(Ollama 本地可留空)", "sk-… (optional for local Ollama)"),
      note: t("保存后 Key 不会再显示在输入框中。", "The key will be hidden after saving."),
    },
    stored: {
      placeholder: t("已保存且不回显(留空保持不变)", "Saved and hidden (leave blank to keep it)"),
      note: t(
        "Key 已保存;留空不会修改,也无法查看已保存的内容。",
        "The key is saved and hidden; leave blank to keep it.",
      ),
    },
    marked: {
      placeholder: t("保存后将清除 Key", "The key will be removed when saved"),
      note: <span data-tone="amber">{t("已标记清除;点击“保存”后生效。", "Marked for removal; save to apply.")}</span>,
    },
  };
  // The mark for removal is asked first, since hasKey is still true while it stands. With both
  // flags true the texts are those of marked, with hasKey alone those of stored, and with neither
  // those of none.
  const { placeholder, note } = clearKey ? texts.marked : texts[hasKey ? "stored" : "none"];
  // Offered only when a key is stored. A second press takes the mark back, but text typed before
  // the first press is gone.
  const removal = hasKey && (
    <button type="button" className="button button-line" onClick={() => change({ clearKey: !clearKey, apiKey: "" })}>
      {clearKey ? t("取消清除", "Keep key") : t("清除已保存的 Key", "Remove saved key")}
    </button>
  );
  return (
    <Field label="API Key" note={note} action={removal}>
      {(names) => (
        <input
          {...names}
          {...verbatim}
          className="text-field"
          type="password"
          placeholder={placeholder}
          value={apiKey}
          onChange={({ target }) => change({ apiKey: target.value, clearKey: false })}
        />
      )}
    </Field>
  );
};

/**
 * The control is passed as a function and not as an element, because the ids are made inside Field
 * and the control has to carry them.
 */
interface FieldProps {
  readonly label: string;
  readonly note?: ReactNode;
  /** Stands beside the note. */
  readonly action?: ReactNode;
  /** The control, given the attributes that tie it to label and note. */
  readonly children: (names: { readonly id: string; readonly "aria-describedby": string | undefined }) => ReactNode;
}

/**
 * The action stands inside the block of the note, so without a note it is not shown either. A
 * caller that passes an action must pass a note too, as KeyField does.
 */
const Field = ({ label, note, action, children }: FieldProps) => {
  const id = useId();
  // Stays undefined without a note, so that React leaves the attribute out and the control does
  // not point to an element that is not there.
  const noteId = note ? `${id}-note` : undefined;
  return (
    <div className="provider-field">
      <label htmlFor={id}>{label}</label>
      {children({ id, "aria-describedby": noteId })}
      {note && (
        <div className="provider-field-note">
          <p id={noteId}>{note}</p>
          {action}
        </div>
      )}
    </div>
  );
};
