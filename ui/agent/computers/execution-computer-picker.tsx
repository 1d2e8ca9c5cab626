/*
 * Lets the user choose a computer for a new session, connect the agent there and then set its
 * working directory. All choices live in the `computer` object passed in; the components here read
 * it and call its `select`, `prepare` and `setDirectory`. The picker derives from the chosen
 * device whether the agent is ready, and this decides between the connect button and the directory
 * row.
 */
import { translateError } from "#engine/language/translate-error.ts";
import { useLanguage } from "#engine/language/use-language.ts";
import type { AgentEngine } from "#engine/remote/commands/envelope.ts";
import { deviceLabel } from "#engine/remote/devices/device-labels.ts";
import type { RemoteDevice } from "#engine/remote/devices/device-records.ts";
import { isAgentReady } from "#engine/remote/devices/resolve-card.ts";
import { PlainSelect } from "#ui/shared/controls/icon-select.tsx";
import { NoticeLine } from "#ui/shared/panel/notice-line.tsx";
import { agentNames } from "../agent-names.ts";
import type { ComputerSelection } from "./use-execution-computers.ts";
import { WorkingDirectoryRow } from "./working-directory-row.tsx";
import "./execution-computer-picker.css";

interface ExecutionComputerPickerProps {
  readonly computer: ComputerSelection;
  readonly engine?: AgentEngine;
  /**
   * Part of the directory row's key, so a change mounts that row anew and drops a path that was
   * still being typed.
   */
  readonly disabled?: boolean;
  /**
   * False leaves out the directory row only; the line about the agent's state stays.
   */
  readonly showDirectory?: boolean;
}

/** On which computer a new session of an agent runs, and in which of its folders. */
export const ExecutionComputerPicker = ({
  computer,
  engine = "codex",
  disabled = false,
  showDirectory = true,
}: ExecutionComputerPickerProps) => {
  const { t } = useLanguage();
  // The sign-in hint needs an empty list, no loading and no error, so a failed look shows its
  // error without also blaming the account.
  const { loading, devices, device, error } = computer;
  // Readiness is per engine: a computer may be ready for one agent and not for another. The null
  // check also narrows `device` for the directory row.
  const isReady = device !== null && isAgentReady(device, engine);
  // Only namesakes of the chosen device count. With ids 1 and 2 both named "Study", choosing 1
  // shows the notice; choosing a third, "Office", does not. With no device the name is undefined
  // and matches nothing.
  const hasNamesake = devices.some(({ id, name }) => id !== device?.id && name === device?.name);
  return (
    <div className="computer-picker" data-remote-new-session data-composer-keep-keyboard>
      <ComputerSelect computer={computer} disabled={disabled} />
      {hasNamesake && (
        <p>
          {t(
            "同名项是分别运行的应用实例，可根据工作目录确认选择。",
            "Matching names are separate app instances. Check the working directory to choose.",
          )}
        </p>
      )}
      {!loading && error === null && devices.length === 0 && (
        <p>
          {t(
            "请在两台设备上登录同一 Mossferry 账号，并保持另一台 PC 的应用运行。",
            "Sign in to the same Mossferry account on both devices and keep the app running on the other PC.",
          )}
        </p>
      )}
      {device && (
        <AgentState device={device} computer={computer} engine={engine} isReady={isReady} disabled={disabled} />
      )}
      {showDirectory && isReady && (
        // What was being typed or browsed belongs to this run of this computer.
        <WorkingDirectoryRow
          key={`${device.id}/${device.epoch}/${disabled}`}
          device={device}
          engine={engine}
          directory={computer.directory}
          disabled={disabled}
          onChange={computer.setDirectory}
        />
      )}
      {error !== null && <NoticeLine tone="red">{translateError(error)}</NoticeLine>}
    </div>
  );
};

/**
 * Keeps the select's value among its options. If the chosen id is no longer in `devices`, a
 * disabled option with that id is added, so the control says that the computer is offline instead
 * of having no matching option. During loading that option is held back, since the list cannot yet
 * tell.
 */
const ComputerSelect = ({
  computer,
  disabled,
}: {
  readonly computer: ComputerSelection;
  readonly disabled: boolean;
}) => {
  const { t, language } = useLanguage();
  // `selectedId` outlives `device`: a computer that goes offline leaves the id set and the device
  // missing. An empty id means that nothing is chosen.
  const { loading, devices, device, selectedId } = computer;
  return (
    <div className="field-row">
      <span>{t("电脑", "Computer")}</span>
      <PlainSelect
        className="framed-select"
        aria-label={t("执行电脑", "Execution computer")}
        value={selectedId}
        disabled={disabled || computer.connecting}
        onChange={({ target }) => computer.select(target.value)}
      >
        <option value="">
          {loading
            ? t("正在查找在线电脑…", "Looking for online computers…")
            : t("选择在线电脑", "Choose an online computer")}
        </option>
        {!loading && selectedId && !device && (
          <option value={selectedId} disabled>
            {t("所选电脑已离线", "Selected computer is offline")}
          </option>
        )}
        {devices.map((offered) => (
          <option key={offered.id} value={offered.id} disabled={!offered.snapshot.canStart}>
            {deviceLabel(offered, devices, language)}
            {!offered.snapshot.canStart && t("（需更新）", " (update required)")}
          </option>
        ))}
      </PlainSelect>
    </div>
  );
};

/**
 * `isReady` is worked out by the picker and passed in, so this text and the directory row cannot
 * disagree.
 */
interface AgentStateProps {
  readonly device: RemoteDevice;
  readonly computer: ComputerSelection;
  readonly engine: AgentEngine;
  readonly isReady: boolean;
  readonly disabled: boolean;
}

/**
 * While connecting, the button stays in place but is disabled, which prevents a second `prepare`;
 * the computer select is locked by the same flag, so the choice cannot change under a running
 * check. A failure is not shown here but in the picker's notice line.
 */
const AgentState = ({ device, computer, engine, isReady, disabled }: AgentStateProps) => {
  const { t } = useLanguage();
  const agent = agentNames[engine];
  // A ready agent needs no button, so everything about connecting is skipped.
  if (isReady) return <p>{t(`将在 ${device.name} 上运行 ${agent}。`, `${agent} will run on ${device.name}.`)}</p>;
  return (
    <>
      <p>
        {t(
          `请在远程电脑连接 ${agent}；如需登录，请在远程电脑上完成。`,
          `Connect ${agent} on the remote computer; complete any sign-in there.`,
        )}
      </p>
      <button
        type="button"
        className="button button-line"
        disabled={disabled || computer.connecting}
        onClick={computer.prepare}
      >
        {computer.connecting
          ? t(`正在检查远程电脑的 ${agent}…`, `Checking ${agent} on the remote computer…`)
          : t(`连接远程电脑的 ${agent}`, `Connect ${agent} on the remote computer`)}
      </button>
    </>
  );
};
