/*
 * Lets the user edit one `RemoteSettings` value through three selects. They keep no state: each
 * shows what `value` says and hands a complete copy with its change to `onChange`, so a choice
 * shows only once the parent passes it back. The fields are not independent, as a new model also
 * resets the effort. Full access is the one choice that waits for a confirmation.
 */
import { useLanguage } from "#engine/language/use-language.ts";
import { permissionModes, type RemoteSettings } from "#engine/remote/commands/envelope.ts";
import type { CodexModel } from "#engine/remote/devices/device-records.ts";
import { PlainSelect, ReasoningEffortSelect } from "#ui/shared/controls/icon-select.tsx";
import { formatModelName } from "#ui/shared/models/model-names.ts";
import { confirmHere } from "../agent/commands/command-guards.ts";
import { PermissionModeSelect } from "../agent/permission-mode-select.tsx";
import "./session-selects.css";

/**
 * Shared by all three selects, though the one for permissions has no use for `models`.
 */
interface SessionSelectsProps {
  readonly models: readonly CodexModel[];
  readonly value: RemoteSettings;
  readonly disabled: boolean;
  readonly onChange: (settings: RemoteSettings) => void;
}

/** The permissions, the model and the effort of the next turn. */
export const SessionSelects = (props: SessionSelectsProps) => {
  const { t } = useLanguage();
  return (
    <div className="codex-settings" title={t("发送下一条消息时生效", "Applies when sending the next message")}>
      <PermissionSelect {...props} />
      <ModelSelect {...props} />
      <EffortSelect {...props} />
    </div>
  );
};

/**
 * While the question about full access is open, or after a no, the select still shows the old
 * mode, because `onChange` has not been called.
 */
const PermissionSelect = ({ value, disabled, onChange }: SessionSelectsProps) => {
  const { t } = useLanguage();
  const choose = async (wanted: string): Promise<void> => {
    // The element gives a plain string. Looking it up narrows it to a known mode, and anything
    // else is ignored.
    const permissionMode = permissionModes.find((mode) => mode === wanted);
    if (!permissionMode) return;
    // Only the step into full access asks. From "read-only" to "danger-full-access" there is a
    // question; back to "read-only", or the same mode again, there is none.
    const needsConsent = permissionMode === "danger-full-access" && value.permissionMode !== permissionMode;
    if (needsConsent && !(await confirmFullAccess(t))) return;
    onChange({ ...value, permissionMode });
  };
  return (
    <PermissionModeSelect
      aria-label={t("Codex 权限", "Codex permissions")}
      value={value.permissionMode ?? ""}
      disabled={disabled}
      onChange={({ target }) => void choose(target.value)}
    >
      <option value="" disabled>
        {t("选择权限", "Select permissions")}
      </option>
      <option value="workspace-write">{t("工作区 · 询问", "Workspace · Ask")}</option>
      <option value="workspace-write-no-approval">{t("工作区 · 自动", "Workspace · Automatic")}</option>
      <option value="read-only">{t("只读", "Read-only")}</option>
      <option value="danger-full-access">{t("完全访问", "Full access")}</option>
    </PermissionModeSelect>
  );
};

/**
 * Resolves to false when the user declines, and the permissions then stay as they are.
 */
const confirmFullAccess = (t: (chinese: string, english: string) => string): Promise<boolean> =>
  confirmHere(
    t(
      "启用 Codex 完全访问？Codex 将在没有沙箱限制和审批提示的情况下运行，可读取或修改执行电脑上可访问的文件、执行命令和访问网络。删除方框、解除账号绑定或退出登录都不会撤销文件修改。",
      "Enable Codex full access? Codex will run without sandbox restrictions or approval prompts. It can read or modify accessible files on the execution computer, run commands and access the network. Card deletion, account unlinking and logout do not undo file changes.",
    ),
    t("启用完全访问", "Enable full access"),
  );

const ModelSelect = ({ models, value, disabled, onChange }: SessionSelectsProps) => {
  const { t, language } = useLanguage();
  // If the list lacks this model, as before the list has arrived, it gets an option of its own.
  // Otherwise the select would have no option that matches its value. Without a name to show, that
  // option says that models are awaited.
  const chosen = value.model ?? "";
  const choose = (model: string): void => {
    // Efforts differ between models, so the old one is not kept: the new model's default takes its
    // place, or an empty string, which `EffortSelect` takes as no choice. An id outside the list
    // changes nothing.
    const entry = models.find(({ id }) => id === model);
    if (entry) onChange({ ...value, model, effort: entry.defaultReasoningEffort ?? "" });
  };
  return (
    <PlainSelect
      aria-label={t("Codex 模型", "Codex model")}
      value={chosen}
      disabled={disabled}
      onChange={({ target }) => choose(target.value)}
    >
      {!models.some(({ id }) => id === chosen) && (
        <option value={chosen}>
          {formatModelName(chosen, null, language) || t("等待模型…", "Waiting for models…")}
        </option>
      )}
      {models.map(({ id, displayName }) => (
        <option key={id} value={id}>
          {gptModelLabel(id, displayName)}
        </option>
      ))}
    </PlainSelect>
  );
};

/** "gpt-6 astra" as "GPT 6 Astra". Other models have a name of their own. */
export const gptModelLabel = (id: string, displayName: string): string => {
  // A hyphen or a space must follow "gpt", in any case of letters. Other models show their display
  // name, or the id if that is empty.
  if (!/^gpt[- ]/i.test(id)) return displayName || id;
  // Drops the first word and treats a run of separators as one: "gpt-6--astra-mini" gives "6",
  // "astra" and "mini", hence "GPT 6 Astra Mini".
  const [, ...words] = id.split(/[- ]+/);
  return ["GPT", ...words.map(capitalized)].join(" ");
};

/**
 * Leaves the rest of the word as it is, and an empty word empty.
 */
const capitalized = (word: string): string => word.charAt(0).toUpperCase() + word.slice(1);

const EffortSelect = ({ models, value, disabled, onChange }: SessionSelectsProps) => {
  const { t } = useLanguage();
  // For a model that is not in the list there are no efforts and no default.
  const { supportedReasoningEfforts: efforts = [], defaultReasoningEffort } =
    models.find(({ id }) => id === value.model) ?? {};
  // The default counts only if the model also lists it as supported. It is then shown when no
  // effort is chosen, though the settings stay empty until the user picks one. Without it, an
  // option for the default with an empty value is offered.
  const usual = efforts.find((effort) => effort === defaultReasoningEffort);
  // A chosen effort that the model does not list is put in front, so the select can show it: "max"
  // with "low" and "high" listed gives "max", "low", "high".
  const isListed = !value.effort || efforts.includes(value.effort);
  return (
    <ReasoningEffortSelect
      aria-label={t("Codex 推理强度", "Codex reasoning effort")}
      value={value.effort || (usual ?? "")}
      disabled={disabled}
      onChange={({ target }) => onChange({ ...value, effort: target.value })}
    >
      {usual === undefined && <option value="">{t("默认强度", "Default effort")}</option>}
      {(isListed ? efforts : [value.effort ?? "", ...efforts]).map((effort) => (
        <option key={effort} value={effort}>
          {capitalized(effort)}
          {effort === usual && <span className="option-remark">{t("（默认）", " (Default)")}</span>}
        </option>
      ))}
    </ReasoningEffortSelect>
  );
};
