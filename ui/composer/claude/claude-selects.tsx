/*
 * Draws the three selects with which the user sets permissions, model and effort for the next
 * turn. They share one `ClaudeOptions`, whose settings are already fitted to the computer, and
 * write back through `changeSettings`. The page hands over plain strings, so a pick is first
 * looked up in the known modes, models or efforts, and one that is not found changes nothing. Two
 * picks do more than store a value: a new model may reset the effort, and bypassing permissions
 * needs the user's consent.
 */
import { pickText } from "#engine/language/language-store.ts";
import { useLanguage } from "#engine/language/use-language.ts";
import {
  type ClaudeEffort,
  type ClaudePermissionMode,
  claudeEffortLevels,
  claudePermissionModes,
} from "#engine/remote/commands/agent-models.ts";
import { claudeModelLabel } from "#ui/canvas/card/card-labels.ts";
import { PlainSelect, ReasoningEffortSelect } from "#ui/shared/controls/icon-select.tsx";
import { formatModelName } from "#ui/shared/models/model-names.ts";
import { appStore, openConfirm } from "#ui/store/app-store.ts";
import { PermissionModeSelect } from "../agent/permission-mode-select.tsx";
import { useAgentTarget } from "../agent/target/agent-target.ts";
import { changeSettings, useClaudeOptions } from "./claude-choices.ts";
import { type ClaudeOptions, fitEffort } from "./claude-options.ts";
import "./claude-selects.css";

interface SelectProps {
  readonly options: ClaudeOptions;
  readonly disabled: boolean;
}

/** The permissions, the model and the effort of the next turn. */
export const ClaudeSelects = () => {
  const options = useClaudeOptions();
  // Without a target this is false too, so the selects stay disabled until a computer is ready.
  const isReady = useAgentTarget(({ target }) => target?.ready === true);
  return (
    <>
      <PermissionSelect options={options} disabled={!isReady} />
      <ModelSelect options={options} disabled={!isReady} />
      <EffortSelect options={options} disabled={!isReady} />
    </>
  );
};

/**
 * Modes that the computer lacks are listed but disabled. "default" is not among the listed modes,
 * so it gets an option of its own while it is the current value; otherwise the select would have a
 * value without an option. Once another mode is picked, that option is gone.
 */
const PermissionSelect = ({ options: { settings, permissionModes }, disabled }: SelectProps) => {
  const { t } = useLanguage();
  return (
    <PermissionModeSelect
      className="composer-permission"
      aria-label={t("Claude Code 模式", "Claude Code mode")}
      title={t(
        "下一轮的 Claude Code Mode；无法交互批准的请求由 CLI 处理。",
        "Claude Code mode for the next turn; the CLI handles requests that cannot be approved interactively.",
      )}
      value={settings.permissionMode}
      disabled={disabled}
      onChange={({ target }) => void pickPermissionMode(target.value, settings.permissionMode)}
    >
      {settings.permissionMode === "default" && <option value="default">Manual</option>}
      {claudePermissionModes.map((mode) => (
        <option key={mode} value={mode} disabled={!permissionModes.includes(mode)}>
          {permissionModeNames[mode]}
        </option>
      ))}
    </PermissionModeSelect>
  );
};

/**
 * The type demands a name for each mode except "default", whose option is written out in the
 * select, so a new mode without a name does not compile.
 */
const permissionModeNames: Readonly<Record<Exclude<ClaudePermissionMode, "default">, string>> = {
  manual: "Manual",
  acceptEdits: "Accept edits",
  auto: "Auto",
  plan: "Plan",
  dontAsk: "Don't ask",
  bypassPermissions: "Bypass permissions",
};

/**
 * Consent is needed only on the way into "bypassPermissions": from "plan" the question comes up,
 * while picking it again when it already holds asks nothing. If the user declines, nothing is
 * stored and the select keeps its old value.
 */
const pickPermissionMode = async (wanted: string, current: ClaudePermissionMode): Promise<void> => {
  const permissionMode = claudePermissionModes.find((mode) => mode === wanted);
  // Remembered before the question, because the user may have moved to another canvas by the time
  // it is answered. The consent was given for this one, so the choice is then dropped.
  const canvasId = appStore.getState().currentCanvasId;
  const needsConsent = permissionMode === "bypassPermissions" && current !== permissionMode;
  if (!permissionMode || (needsConsent && !(await confirmBypass()))) return;
  if (canvasId === appStore.getState().currentCanvasId) changeSettings({ permissionMode });
};

/**
 * `pickText` takes the place of `t` because this runs in an event handler, where a hook such as
 * `useLanguage` cannot be called.
 */
const confirmBypass = (): Promise<boolean> =>
  openConfirm(
    pickText(
      "启用 Bypass permissions？Claude Code 将跳过工具权限检查，可读取或修改执行电脑上可访问的文件、执行命令和访问网络，不再询问权限。",
      "Enable Bypass permissions? Claude Code will skip tool permission checks and can read or modify accessible files on the execution computer, run commands and access the network without approval prompts.",
    ),
    pickText("启用 Bypass permissions", "Enable Bypass permissions"),
  );

/**
 * The value is the id of the listed model, since the settings may hold an alias that matches no
 * option. With an empty list the current model is the only option; with a list that lacks it, it
 * stands in front, marked as the current selection.
 */
const ModelSelect = ({ options: { settings, models, model: shown }, disabled }: SelectProps) => {
  const { t, language } = useLanguage();
  const choose = (id: string): void => {
    const model = models.find((option) => option.id === id);
    // Model and effort change together, so that no effort is left which the new model does not
    // take. With "max" set, a model that offers only "auto" and "low" gets "auto".
    if (model) changeSettings({ model: id, effort: fitEffort(settings.effort, model) });
  };
  return (
    <PlainSelect
      className="composer-model"
      aria-label="Claude Code model"
      value={shown?.id ?? settings.model}
      disabled={disabled}
      onChange={({ target }) => choose(target.value)}
    >
      {models.length === 0 && <option value={settings.model}>{claudeModelLabel(settings.model)}</option>}
      {models.length > 0 && !shown && (
        <option value={settings.model}>
          {formatModelName(settings.model, null, language)} ({t("当前选择", "Current selection")})
        </option>
      )}
      {models.map(({ id, name }) => (
        <option key={id} value={id}>
          {formatModelName(id, name, language)}
          {!id.startsWith("claude-") && ` (${t("CLI 别名，版本未提供", "CLI alias, version unavailable")})`}
        </option>
      ))}
    </PlainSelect>
  );
};

/**
 * Offers the efforts of the listed model. While the computer does not list the model, its efforts
 * are unknown and the current one is the only option.
 */
const EffortSelect = ({ options: { settings, model }, disabled }: SelectProps) => {
  const { t } = useLanguage();
  const choose = (wanted: string): void => {
    const effort = claudeEffortLevels.find((level) => level === wanted);
    if (effort) changeSettings({ effort });
  };
  return (
    <ReasoningEffortSelect
      className={settings.effort === "medium" ? "composer-reasoning" : "composer-reasoning is-changed"}
      aria-label={t("Claude Code 推理强度", "Claude Code reasoning effort")}
      title={t(
        "下一轮的推理强度；Auto 使用模型默认值。",
        "Reasoning effort for the next turn; Auto uses the model default.",
      )}
      value={settings.effort}
      disabled={disabled}
      onChange={({ target }) => choose(target.value)}
    >
      {(model?.efforts ?? [settings.effort]).map((effort) => (
        <option key={effort} value={effort}>
          {t(...effortLabels[effort])}
        </option>
      ))}
    </ReasoningEffortSelect>
  );
};

/**
 * Chinese comes first, as `t` expects it, since each pair is spread into its arguments.
 */
const effortLabels: Readonly<Record<ClaudeEffort, readonly [chinese: string, english: string]>> = {
  auto: ["自动", "Auto"],
  low: ["低", "Low"],
  medium: ["中", "Medium"],
  high: ["高", "High"],
  xhigh: ["超高", "Extra high"],
  max: ["最高", "Max"],
};
