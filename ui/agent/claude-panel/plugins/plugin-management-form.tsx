/*
 * Lets the user put together a plugin command by hand and sends it on submit. The fields hold
 * nothing themselves: action, target and scope come from `form`, which the parent keeps, and the
 * configuration text is the panel's shared `content`. The fold is the user's to open, except that
 * an answer with a configuration opens it, as the text would otherwise arrive out of sight.
 */
import { type FormEvent, useEffect, useRef } from "react";
import { useLanguage } from "#engine/language/use-language.ts";
import { commandPanelLabel } from "#engine/remote/commands/panel-labels.ts";
import { PlainSelect } from "#ui/shared/controls/icon-select.tsx";
import { ActionIcon } from "#ui/shared/icons/action-icon.tsx";
import type { ClaudePanel } from "../use-claude-panel.ts";
import { type PluginCommand, pluginActions, pluginScopes } from "./plugin-command.ts";

interface PluginManagementFormProps extends ClaudePanel {
  readonly form: PluginCommand;
  /**
   * Takes the whole form, not the changed field alone, so each caller spreads the old one first.
   */
  readonly onChange: (form: PluginCommand) => void;
}

/** Any action on any plugin or marketplace, also on one that is not listed. */
export const PluginManagementForm = (props: PluginManagementFormProps) => {
  const { answered, busy, content, setContent, request, form, onChange } = props;
  // The defaults keep the fields controlled when a command from the list lacks a part. A missing
  // scope becomes the empty option, "CLI default scope", and choosing that option finds no known
  // scope and puts undefined back into the form.
  const { action = "list", target = "", scope = "" } = form;
  const { language, t } = useLanguage();
  const fold = useRef<HTMLDetailsElement>(null);

  // A configuration was asked for from the list, and arrives in here.
  const configuration = answered.result.content;
  // Runs when the text differs from the last one, not at each render, so a fold that the user has
  // closed stays closed while the same configuration stands.
  useEffect(() => {
    if (!fold.current || configuration === undefined) return;
    // Opened before scrolling, so that the scroll reckons with the unfolded height.
    fold.current.open = true;
    fold.current.scrollIntoView({ block: "nearest" });
  }, [configuration]);

  const run = (event: FormEvent): void => {
    // Without this the browser would submit the form itself and load the page anew.
    event.preventDefault();
    // Text makes "configure" write, and its absence makes it read: without `content` the panel
    // empties the field and asks for the present configuration. Any text that is not blank counts,
    // edited or not.
    const isChanged = action === "configure" && content.trim() !== "";
    // Spreading an empty string or false adds no key, so what was not chosen is left out rather
    // than sent empty. "configure" on "a@b" with no scope and the text "{}" gives action, target
    // and content; with a blank field, action and target alone.
    request({ action, target, ...(scope && { scope }), ...(isChanged && { content }) });
  };
  return (
    <details ref={fold} className="panel-fold">
      <summary>
        {t("市场、安装范围与配置", "Marketplaces, scope and configuration")}
        <ActionIcon kind="chevron-down" />
      </summary>
      <form onSubmit={run}>
        <div className="panel-field">
          <span>{t("插件操作", "Plugin action")}</span>
          <PlainSelect
            className="framed-select"
            aria-label={t("插件操作", "Plugin action")}
            value={action}
            onChange={(event) => onChange({ ...form, action: event.target.value })}
          >
            {pluginActions.map((known) => (
              <option key={known} value={known}>
                {commandPanelLabel(known, language)}
              </option>
            ))}
          </PlainSelect>
        </div>
        <label className="panel-field">
          <span>{t("插件或市场", "Plugin or marketplace")}</span>
          <input
            className="text-field"
            placeholder="plugin@marketplace"
            autoCapitalize="off"
            autoComplete="off"
            spellCheck={false}
            value={target}
            onChange={(event) => onChange({ ...form, target: event.target.value })}
          />
        </label>
        <div className="panel-field">
          <span>{t("插件作用域", "Plugin scope")}</span>
          <PlainSelect
            className="framed-select"
            aria-label={t("插件作用域", "Plugin scope")}
            value={scope}
            onChange={(event) =>
              onChange({ ...form, scope: pluginScopes.find((known) => known === event.target.value) })
            }
          >
            <option value="">{t("CLI 默认作用域", "CLI default scope")}</option>
            {pluginScopes.map((known) => (
              <option key={known} value={known}>
                {commandPanelLabel(known, language)}
              </option>
            ))}
          </PlainSelect>
        </div>
        {action === "configure" && (
          <label className="panel-field">
            <span>{t("插件配置", "Plugin configuration")}</span>
            <textarea
              className="text-field is-code"
              rows={5}
              placeholder='{"option": "value"}'
              autoCapitalize="off"
              spellCheck={false}
              value={content}
              onChange={(event) => setContent(event.target.value)}
            />
          </label>
        )}
        <footer className="panel-foot">
          <button type="submit" className="button button-ink" disabled={busy}>
            {t("执行", "Run")}
          </button>
        </footer>
      </form>
    </details>
  );
};
