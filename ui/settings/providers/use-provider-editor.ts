import { useState } from "react";
import { pickText } from "#engine/language/language-store.ts";
import { translateError } from "#engine/language/translate-error.ts";
import type { Status } from "#ui/shared/controls/status-line.tsx";
import { saveProvider } from "#ui/store/account/provider-actions.ts";
import { saveSettings } from "#ui/store/account/settings-actions.ts";
import { appStore } from "#ui/store/app-store.ts";
import { connectionAdvice } from "./connection-advice.ts";
import { checkProviderForm, hasLostKey, isTyped, makeProviderForm, type ProviderForm } from "./provider-form.ts";
import { withDeclaredLevels } from "./reasoning-levels.ts";

export interface ProviderEditing {
  readonly form: ProviderForm;
  /** Something was typed and not saved. */
  readonly unsaved: boolean;
  readonly work: "saving" | "testing" | null;
  readonly status: Status;
  readonly change: (changed: Partial<ProviderForm>) => void;
  /** Saves, and with `test` then asks the first model for an answer. The editor stays open on the saved provider. */
  readonly saveProviderForm: (test: boolean) => Promise<void>;
}

/** One opening of the editor, from its first form on. */
export const useProviderEditor = (first: ProviderForm): ProviderEditing => {
  const [form, setForm] = useState(first);
  const [savedForm, setSavedForm] = useState(first);
  const [work, setWork] = useState<ProviderEditing["work"]>(null);
  const [status, setStatus] = useState(silent);

  const change = (changed: Partial<ProviderForm>): void => {
    setForm((current) => ({ ...current, ...changed }));
    // A success is no longer true of the form. A complaint stays while it is being seen to.
    setStatus((shown) => (shown.text.startsWith("✓") ? silent : shown));
  };

  /** Returns the new status. */
  const saveAndTest = async (test: boolean): Promise<Status> => {
    const { request, levels } = checkProviderForm(form);
    setWork("saving");
    setStatus(silent);
    const saved = await saveProvider(request);
    // At once: should the next step fail, another Save must not make a second provider.
    change({ id: saved.id });
    const { settings } = appStore.getState();
    if (settings) await saveSettings(withDeclaredLevels(settings, saved, levels));
    const next = makeProviderForm(saved, appStore.getState().settings);
    setForm(next);
    setSavedForm(next);

    if (hasLostKey(form, saved)) return { text: lostKeyText() };
    if (!test) return { text: pickText("✓ 已保存", "✓ Saved") };
    setWork("testing");
    setStatus({ text: pickText("测试中…", "Testing…") });
    return testConnection(saved.id, saved.models[0] ?? "");
  };

  const saveProviderForm = async (test: boolean): Promise<void> => {
    setStatus(await saveAndTest(test).catch((error) => ({ text: translateError(error) })));
    setWork(null);
  };

  return { form, unsaved: isTyped(form, savedForm), work, status, change, saveProviderForm };
};

const silent: Status = { text: "" };

const testConnection = async (providerId: string, model: string): Promise<Status> => {
  const { ok, message, fault } = await api.provider.test(providerId, model);
  const text = `${ok ? "✓" : "✗"} ${translateError(message)}`;
  return fault ? { text, advice: connectionAdvice(fault, model) } : { text };
};

const lostKeyText = (): string =>
  pickText(
    "已保存，但协议或 Base URL 已更改，原有的 Key 已被清除。请重新填写 Key。",
    "Saved, but the key is gone because the protocol or Base URL changed. Enter the key again.",
  );
