/*
 * Holds the controls that some panels show above their list, looked up by command name in
 * panelControls. Each gets the whole panel object and turns input into a call of request, and is
 * disabled while the panel is busy. The advisor and auto-compact controls keep a draft until it is
 * saved, whereas the others send their command at once.
 */
import { type ComponentType, useState } from "react";
import { useLanguage } from "#engine/language/use-language.ts";
import { commandPanelLabel } from "#engine/remote/commands/panel-labels.ts";
import { PlainSelect } from "#ui/shared/controls/icon-select.tsx";
import type { ClaudePanel } from "./use-claude-panel.ts";

/**
 * The target "all" addresses the servers together, where the buttons in the list send the id of
 * one.
 */
const McpControls = ({ busy, request }: ClaudePanel) => {
  const { language, t } = useLanguage();
  return ["reconnect", "enable", "disable"].map((action) => (
    <button
      key={action}
      type="button"
      className="button"
      disabled={busy}
      onClick={() => request({ action, target: "all" })}
    >
      {commandPanelLabel(action, language)} {t("全部", "all")}
    </button>
  ));
};

/**
 * The box shows the answered value and keeps none of its own, so the tick follows the computer's
 * answer. False still draws the box; only undefined, a state not reported, hides it.
 */
const MemoryControls = ({ answered, busy, request }: ClaudePanel) => {
  const { t } = useLanguage();
  const { autoMemoryEnabled } = answered.result;
  if (autoMemoryEnabled === undefined) return null;
  return (
    <label className="check-row">
      <input
        type="checkbox"
        checked={autoMemoryEnabled}
        disabled={busy}
        onChange={({ target }) => request({ action: target.checked ? "enable" : "disable" })}
      />
      {t("自动记忆", "Automatic memory")}
    </label>
  );
};

/**
 * The latest target only seeds the draft on the first render; later commands don't overwrite what
 * the user has picked.
 */
const AdvisorControls = ({ answered, latest, busy, request }: ClaudePanel) => {
  const { t } = useLanguage();
  // A model that was typed with the command.
  const [model, setModel] = useState(latest.target ?? "");
  // Choices may be missing or lack the typed model. Such a model gets an option of its own below,
  // since a select can't show a value that has no option.
  const choices = answered.result.choices ?? [];
  return (
    <>
      <PlainSelect
        className="framed-select"
        aria-label={t("顾问模型", "Advisor model")}
        value={model}
        onChange={({ target }) => setModel(target.value)}
      >
        <option value="">{t("选择模型", "Choose a model")}</option>
        {model && !choices.some(({ value }) => value === model) && <option value={model}>{model}</option>}
        {choices.map(({ value, label }) => (
          <option key={value} value={value}>
            {label}
          </option>
        ))}
      </PlainSelect>
      <SaveButton disabled={busy || !model} onPress={() => request({ action: "select", target: model })} />
    </>
  );
};

/**
 * The text is trimmed both for the check and for sending: " 500k " goes out as "500k", and blanks
 * alone keep saving disabled. The format itself isn't checked here.
 */
const AutocompactControls = ({ latest, busy, request }: ClaudePanel) => {
  const { t } = useLanguage();
  const [size, setSize] = useState(latest.target ?? "");
  return (
    <>
      <input
        className="text-field"
        aria-label={t("自动压缩窗口", "Auto-compact window")}
        placeholder="auto / 500k"
        value={size}
        onChange={({ target }) => setSize(target.value)}
      />
      <SaveButton disabled={busy || !size.trim()} onPress={() => request({ action: "select", target: size.trim() })} />
    </>
  );
};

/**
 * These actions carry no target.
 */
const DesignControls = ({ busy, request }: ClaudePanel) => {
  const { language } = useLanguage();
  return ["consent", "revoke"].map((action) => (
    <button key={action} type="button" className="button" disabled={busy} onClick={() => request({ action })}>
      {commandPanelLabel(action, language)}
    </button>
  ));
};

const InsightsControls = ({ answered, busy, request }: ClaudePanel) => {
  const { t } = useLanguage();
  // A missing flag counts as not running. During a run a new report can't be started, and the
  // operationId of the answer names the run to stop.
  const { running = false, operationId } = answered.result;
  return (
    <>
      <button
        type="button"
        className="button"
        disabled={busy || running}
        onClick={() => request({ action: "generate" })}
      >
        {t("生成报告", "Generate report")}
      </button>
      {running && (
        <button
          type="button"
          className="button"
          disabled={busy}
          onClick={() => request({ action: "cancel", target: operationId })}
        >
          {t("停止生成", "Stop generation")}
        </button>
      )}
    </>
  );
};

const SaveButton = ({ disabled, onPress }: { readonly disabled: boolean; readonly onPress: () => void }) => {
  const { t } = useLanguage();
  return (
    <button type="button" className="button" disabled={disabled} onClick={onPress}>
      {t("保存", "Save")}
    </button>
  );
};

/** What stands above the list of a panel, beside "Refresh". */
export const panelControls: Readonly<Record<string, ComponentType<ClaudePanel>>> = {
  mcp: McpControls,
  memory: MemoryControls,
  advisor: AdvisorControls,
  autocompact: AutocompactControls,
  design: DesignControls,
  insights: InsightsControls,
};
