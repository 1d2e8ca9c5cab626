import { findFastOption } from "#engine/remote/commands/agent-models.ts";
import { type PermissionMode, permissionModes, type RemoteSettings } from "#engine/remote/commands/envelope.ts";
import type { CodexModel } from "#engine/remote/devices/device-records.ts";
import type { Card } from "#ui/store/app-state.ts";
import type { AgentTarget } from "../agent/target/agent-target.ts";
import type { CodexToggles } from "./codex-store.ts";

/** How the next message to Codex is to be run. */
export interface CodexOptions {
  readonly settings: RemoteSettings;
  /** That of the settings, as its computer describes it; undefined until the computer is known. */
  readonly model: CodexModel | undefined;
  readonly toggles: CodexToggles;
  readonly fastOffered: boolean;
}

/** What new sessions begin with on this device, whatever their computer says. */
export interface CodexDefaults {
  readonly effort?: string | undefined;
  readonly permissionMode?: PermissionMode | undefined;
}

interface Choices {
  readonly target: AgentTarget;
  readonly defaults: CodexDefaults;
  /** Those that were chosen here, for this canvas or computer. */
  readonly chosen: RemoteSettings | null;
  readonly toggles: CodexToggles;
  /** With which the message goes on. */
  readonly card: Pick<Card, "model" | "agent"> | undefined;
}

export const codexOptionsOf = ({ target, defaults, chosen, toggles, card }: Choices): CodexOptions => {
  const usual = target.newSession ? startSettings(target, defaults) : sessionSettings(target, card);
  const wanted = { ...usual, ...chosen, permissionMode: chosen?.permissionMode ?? usual.permissionMode };
  const settings = { ...wanted, collaborationMode: toggles.collaborationMode ?? wanted.collaborationMode };
  const models = target.device?.snapshot.models ?? [];
  const model = models.find(({ id }) => id === settings.model) ?? pickDefaultCodexModel(models);
  return {
    settings: model ? fitSettings(settings, model, target.newSession) : settings,
    model,
    toggles,
    fastOffered: target.ready && findFastOption(model?.serviceTiers) !== undefined,
  };
};

const startSettings = ({ device }: AgentTarget, { effort, permissionMode }: CodexDefaults): RemoteSettings => {
  const start = device?.snapshot.start?.settings;
  return {
    ...start,
    effort: effort ?? start?.effort,
    permissionMode: permissionMode ?? start?.permissionMode ?? "workspace-write",
  };
};

/** What the computer has not told, the card may know. */
const sessionSettings = ({ settings }: AgentTarget, card: Choices["card"]): RemoteSettings => ({
  ...settings,
  model: settings?.model ?? (card?.model || undefined),
  permissionMode: settings?.permissionMode ?? card?.agent?.permissionMode,
});

const pickDefaultCodexModel = (models: readonly CodexModel[]): CodexModel | undefined =>
  models.find(({ id }) => id === "gpt-6-astra") ?? models.find(({ isDefault }) => isDefault) ?? models[0];

/** A session that runs keeps its effort, even where its model does not list that. */
const fitSettings = (settings: RemoteSettings, model: CodexModel, newSession: boolean): RemoteSettings => {
  const isSupported = settings.effort !== undefined && model.supportedReasoningEfforts?.includes(settings.effort);
  const isMisfit = settings.model !== model.id || (newSession && Boolean(settings.effort) && !isSupported);
  if (!isMisfit) return settings;
  return { ...settings, model: model.id, effort: isSupported ? settings.effort : (model.defaultReasoningEffort ?? "") };
};

export const parseCodexDefaults = (stored: Readonly<Record<string, unknown>>): CodexDefaults & { fast: boolean } => ({
  effort: typeof stored.effort === "string" && stored.effort ? stored.effort : undefined,
  permissionMode: permissionModes.find((mode) => mode === stored.permissionMode),
  fast: stored.fast === true,
});
