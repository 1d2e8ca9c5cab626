import { useLanguage } from "#engine/language/use-language.ts";
import { currentConversationScope } from "#engine/models/provider-config.ts";
import type { AgentEngine } from "#engine/remote/commands/envelope.ts";
import type { DeviceSnapshot } from "#engine/remote/devices/device-records.ts";
import { agentNames } from "#ui/agent/agent-names.ts";
import { useExecutionComputers } from "#ui/agent/computers/use-execution-computers.ts";
import { useAppStore } from "#ui/store/app-store.ts";
import { CollapsibleSection } from "../controls/collapsible-section.tsx";
import { NativeSelect } from "../controls/native-select.tsx";
import { useMemoryChoice } from "./use-memory-choice.ts";

interface Model {
  readonly id: string;
  readonly name: string;
}

type Text = readonly [chinese: string, english: string];

interface AgentMemory {
  readonly setting: "codexMemoryModel" | "claudeMemoryModel";
  readonly label: Text;
  readonly usual: { readonly id: string; readonly label: Text };
  readonly modelsOf: (snapshot: DeviceSnapshot) => readonly Model[];
}

const agents: Readonly<Record<AgentEngine, AgentMemory>> = {
  codex: {
    setting: "codexMemoryModel",
    label: ["Codex 记忆模型", "Codex memory model"],
    usual: { id: "gpt-6-luna", label: ["GPT-6 Luna（默认）", "GPT-6 Luna (Default)"] },
    modelsOf: ({ models = [] }) => models.map(({ id, displayName }) => ({ id, name: displayName })),
  },
  "claude-code": {
    setting: "claudeMemoryModel",
    label: ["Claude 记忆模型", "Claude memory model"],
    usual: { id: "claude-haiku-5-5", label: ["Haiku 5.5（默认）", "Haiku 5.5 (Default)"] },
    modelsOf: ({ claudeCode }) => claudeCode?.models ?? [],
  },
};

/** Which model keeps the memories of an agent's conversations. There is a choice only where the app keeps them itself. */
export const AgentMemoryModel = ({ engine }: { readonly engine: AgentEngine }) => {
  const isKeptByApp = useAppStore(({ settings }) => settings?.agentMemoryMode === "mossferry");
  return (
    <CollapsibleSection title={agentNames[engine]}>
      {isKeptByApp && <MemoryModelSelect engine={engine} />}
    </CollapsibleSection>
  );
};

const MemoryModelSelect = ({ engine }: { readonly engine: AgentEngine }) => {
  const { t } = useLanguage();
  const { setting, label, usual, modelsOf } = agents[engine];
  const stored = useAppStore(({ settings }) => settings?.[setting]);
  const inherited = useAppStore(({ settings }) => settings?.agentMemoryProviderId);
  const { pending, choose } = useMemoryChoice();
  const { device, loading } = useExecutionComputers(true, engine);
  const models = device ? modelsOf(device.snapshot) : [];
  const chosen = pending?.[setting] ?? stored;
  const shown = chosen ?? (inherited === currentConversationScope ? currentConversationScope : usual.id);
  const isListed = [usual.id, currentConversationScope, ...models.map(({ id }) => id)].includes(shown);
  return (
    <div className="setting">
      <span>{t("记忆模型", "Memory model")}</span>
      <NativeSelect
        aria-label={t(...label)}
        value={shown}
        disabled={pending !== null}
        onChange={({ target }) => choose({ [setting]: target.value })}
      >
        <option value={usual.id}>{t(...usual.label)}</option>
        <option value={currentConversationScope}>{t("跟随当前对话", "Current conversation")}</option>
        {!isListed && <option value={shown}>{loading ? shown : `${shown} · ${t("暂不可用", "Unavailable")}`}</option>}
        {models
          .filter(({ id }, index) => id !== usual.id && models.findIndex((other) => other.id === id) === index)
          .map(({ id, name }) => (
            <option key={id} value={id}>
              {name || id}
            </option>
          ))}
      </NativeSelect>
    </div>
  );
};
