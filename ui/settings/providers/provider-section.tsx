/*
 * Lists the model providers and lets the user add, edit, delete and refresh them. The list comes
 * from the app store; the section itself keeps the form that was opened, whether a refresh runs,
 * and a status text. Opening a form mounts ProviderEditor, and closing comes back through
 * closeEditor with the id of the provider, so that the focus can go to its row. Managed providers
 * get neither an Edit nor a Delete button.
 */
import { useState } from "react";
import { flushSync } from "react-dom";
import { pickText } from "#engine/language/language-store.ts";
import { translateError } from "#engine/language/translate-error.ts";
import { useLanguage } from "#engine/language/use-language.ts";
import { isProviderType } from "#engine/models/provider-types.ts";
import { providerDisplayName } from "#engine/models/providers/managed-providers.ts";
import { StatusLine } from "#ui/shared/controls/status-line.tsx";
import { useKeptDisabled } from "#ui/shared/controls/use-kept-disabled.ts";
import { orderProviders } from "#ui/shared/models/provider-order.ts";
import { deleteProvider, refreshAllProviderModels } from "#ui/store/account/provider-actions.ts";
import type { Provider } from "#ui/store/app-state.ts";
import { appStore, openConfirm, useAppStore } from "#ui/store/app-store.ts";
import { ProviderEditor } from "./provider-editor.tsx";
import { makeProviderForm, makeProviderFormFromPreset, type ProviderForm } from "./provider-form.ts";
import { providerProtocols } from "./provider-presets.ts";
import "./provider-section.css";

/** The app's model providers and the user's own. */
export const ProviderSection = () => {
  const { t } = useLanguage();
  const providers = useAppStore((state) => state.providers);
  // The form that the editor starts from, or null while it is closed. Later edits live in the
  // editor's own hook and do not come back here.
  const [opened, setOpened] = useState<ProviderForm | null>(null);
  const [refreshing, setRefreshing] = useState(false);
  const [status, setStatus] = useState("");
  const refreshDisabled = useKeptDisabled(refreshing);

  // Drops the last refresh message, which would otherwise still stand there once the editor
  // closes.
  const openEditor = (form: ProviderForm): void => {
    setStatus("");
    setOpened(form);
  };

  // Without an id, as when a new provider was never saved, the focus stays where the closing
  // dialog left it. The optional call covers an id for which no Edit button is on the page.
  const closeEditor = (providerId: string | undefined): void => {
    // At once: it gives the focus back as it goes.
    flushSync(() => setOpened(null));
    // A new provider stands below all the built-in ones, where nobody would see that it has come.
    if (providerId) document.getElementById(editButtonId(providerId))?.focus();
  };

  // A failed refresh does not reject here: both outcomes are turned into a status text, so the
  // last line is reached and the button comes back to life. The old text is cleared first, lest it
  // pass for the result of this run.
  const refresh = async (): Promise<void> => {
    setRefreshing(true);
    setStatus("");
    setStatus(await refreshAllProviderModels().then(refreshedText, failureText));
    setRefreshing(false);
  };

  return (
    <>
      <div className="provider-head">
        <h4>{t("模型 Provider", "Model providers")}</h4>
        <div>
          <button type="button" className="button" onClick={refresh} {...refreshDisabled}>
            {refreshing ? t("刷新中…", "Refreshing…") : t("刷新全部模型", "Refresh all models")}
          </button>
          <button type="button" className="button" onClick={() => openEditor(makeProviderFormFromPreset())}>
            {t("+ 新增", "+ Add")}
          </button>
        </div>
      </div>
      <p className="hint">
        {t("内置模型列表每 3 小时自动刷新。", "Built-in model lists refresh automatically every 3 hours.")}
      </p>
      {/* Above the list, which is longer than a phone's screen. */}
      <StatusLine text={status} />
      {providers.length > 0 && (
        <ul className="provider-list">
          {orderProviders(providers).map((provider) => (
            <ProviderRow
              key={provider.id}
              provider={provider}
              onEdit={() => openEditor(makeProviderForm(provider, appStore.getState().settings))}
            />
          ))}
        </ul>
      )}
      {opened && <ProviderEditor firstForm={opened} onClose={closeEditor} />}
    </>
  );
};

/**
 * A function and not a constant, so that the language is the one in use when the refresh ends.
 */
const refreshedText = (): string =>
  pickText(
    "✓ 模型列表已更新；无法获取的目录保留上次缓存。",
    "✓ Model lists updated; unavailable catalogs retain their cached models.",
  );

const failureText = (error: unknown): string => `✗ ${translateError(error)}`;

/**
 * Used by the row to set the id and by closeEditor to look it up, so the two cannot drift apart.
 */
const editButtonId = (providerId: string): string => `edit-provider-${providerId}`;

/**
 * A managed provider shows no buttons. One of the user's own gets Edit and Delete if its type is
 * known, and Delete alone if not, so that it can still be removed.
 */
const ProviderRow = ({ provider, onEdit }: { readonly provider: Provider; readonly onEdit: () => void }) => {
  const { t, language } = useLanguage();
  // Only the version of the app that knows a provider's type can use or change it.
  const protocol = isProviderType(provider.type) ? providerProtocols[provider.type] : null;
  // Managed is asked first, so a bundled provider is shown as such even when its type is known. An
  // unknown type is shown as it stands.
  const badge = provider.managed ? t("客户端内置", "Bundled") : protocol ? t(...protocol.label) : provider.type;
  const count = provider.models.length;
  // The buttons read the same in each row. Describing them by this element tells a screen reader
  // which provider they belong to.
  const nameId = `provider-name-${provider.id}`;
  return (
    <li>
      <span id={nameId} className="provider-name">
        {providerDisplayName(provider, language === "en")}
      </span>
      <div className="provider-facts">
        <span className="chip">{badge}</span>
        <small>{t(`${count} 个模型`, `${count} ${count === 1 ? "model" : "models"}`)}</small>
        {protocol?.needsKey && !provider.hasKey && (
          <span className="chip" data-tone="amber">
            {t("缺少 Key", "Missing key")}
          </span>
        )}
      </div>
      {!provider.managed && (
        <>
          {protocol && (
            <button
              id={editButtonId(provider.id)}
              type="button"
              className="button"
              aria-describedby={nameId}
              onClick={onEdit}
            >
              {t("编辑", "Edit")}
            </button>
          )}
          <button type="button" className="button" aria-describedby={nameId} onClick={() => askToDelete(provider)}>
            {t("删除", "Delete")}
          </button>
        </>
      )}
    </li>
  );
};

/**
 * Uses pickText because it runs outside a component, where the hook behind t cannot be called. The
 * click handler drops the promise, so a failed deletion is caught here and does not become an
 * unhandled rejection.
 */
const askToDelete = async ({ id, name }: Provider): Promise<void> => {
  const confirmed = await openConfirm(pickText(`删除 Provider「${name}」?`, `Delete provider “${name}”?`));
  // The row that stays tells of a failure.
  if (confirmed) await deleteProvider(id).catch(() => undefined);
};
