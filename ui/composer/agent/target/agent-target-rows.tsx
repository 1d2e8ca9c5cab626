import type { ReactNode } from "react";
import { useLanguage } from "#engine/language/use-language.ts";
import type { AgentEngine } from "#engine/remote/commands/envelope.ts";
import { ExecutionComputerPicker } from "#ui/agent/computers/execution-computer-picker.tsx";
import { useIsSending } from "../../draft/draft-store.ts";
import type { ModeChoice } from "../../draft/use-execution-mode.ts";
import { AgentEngineSwitch } from "../agent-engine-switch.tsx";
import { WorkingDirectoryPicker } from "../working-directory-picker.tsx";
import { useAgentTarget } from "./agent-target.ts";

interface AgentTargetRowsProps {
  readonly engine: AgentEngine;
  readonly modeChoice: ModeChoice;
  /** At the end of the first row. */
  readonly trailingControls: ReactNode;
  /** The session with which a new canvas goes on, and so its folder, in place of the choice of one. */
  readonly resumedSession?: ReactNode;
}

/** Which agent it is, on which computer and in which folder: to choose for a new session, to read for one that goes on. */
export const AgentTargetRows = ({ engine, modeChoice, trailingControls, resumedSession }: AgentTargetRowsProps) => {
  const disabled = useIsSending();
  const computer = useAgentTarget((state) => state.computer);
  return (
    <>
      <AgentEngineSwitch
        value={engine}
        locked={modeChoice.locked}
        disabled={disabled}
        onChange={modeChoice.choose}
        trailingControls={trailingControls}
      />
      {computer ? (
        <>
          <ExecutionComputerPicker
            computer={computer}
            engine={engine}
            disabled={disabled}
            showDirectory={!resumedSession}
          />
          {resumedSession}
        </>
      ) : (
        <SessionFacts engine={engine} />
      )}
    </>
  );
};

const SessionFacts = ({ engine }: Pick<AgentTargetRowsProps, "engine">) => {
  const { t } = useLanguage();
  const knownName = useAgentTarget(({ target }) => (target?.device ?? target?.scope?.device)?.name);
  const isOffline = useAgentTarget(({ target }) => target?.state === "offline");
  const name = knownName ?? (engine === "claude-code" && isOffline && t("离线", "Offline"));
  const directory = useAgentTarget(({ target }) => target?.directory || target?.scope?.directory);
  return (
    <div className="composer-facts">
      {name && (
        <p className="composer-fact one-line" title={name}>
          {t("执行电脑", "Execution computer")}: <b>{name}</b>
        </p>
      )}
      <WorkingDirectoryPicker
        engine={engine === "codex" ? "codex" : "claude"}
        directory={directory || t("暂未获取", "Not available yet")}
      />
    </div>
  );
};
