import type { RemoteSettings } from "#engine/remote/commands/envelope.ts";
import type { AppState } from "#ui/store/app-state.ts";
import { appStore, useAppStore } from "#ui/store/app-store.ts";
import { withEntry, withoutEntry } from "#ui/store/immutable-updates.ts";
import { readAgentDefaults, saveAgentDefaults } from "../agent/agent-defaults.ts";
import { type AgentTarget, agentTargetStore, useAgentTarget } from "../agent/target/agent-target.ts";
import { selectedCard } from "../draft/canvas-facts.ts";
import { type CodexOptions, codexOptionsOf, parseCodexDefaults } from "./codex-settings.ts";
import { type CodexState, type CodexToggles, codexStore, noCanvas, useCodexStore } from "./codex-store.ts";

/** How the next message is to be run, as it stands now. Null while nothing is known of where it goes. */
export const codexOptions = (): CodexOptions | null => {
  const { target } = agentTargetStore.getState();
  return target && optionsOf(target, appStore.getState(), codexStore.getState());
};

/** The same for views. */
export const useCodexOptions = (): CodexOptions | null => {
  const target = useAgentTarget((state) => state.target);
  const codex = useCodexStore((state) => state);
  // Of the card only what the settings may need, since its answer grows.
  useAppStore((state) => `${settingsKey(state)} ${selectedCard(state)?.model}`);
  return target && optionsOf(target, appStore.getState(), codex);
};

let known: { readonly parts: readonly unknown[]; readonly options: CodexOptions } | undefined;

/** Every key in the field asks for them, several times. */
const optionsOf = (target: AgentTarget, state: AppState, codex: CodexState): CodexOptions => {
  const card = selectedCard(state);
  const parts = [target, codex, settingsKey(state), card?.model, card?.agent?.permissionMode];
  if (!known?.parts.every((part, index) => part === parts[index])) {
    const options = codexOptionsOf({
      target,
      defaults: codexDefaults(),
      chosen: codex.settings?.key === settingsKey(state) ? codex.settings.settings : null,
      toggles: togglesOf(state, codex),
      card,
    });
    known = { parts, options };
  }
  return known.options;
};

const codexDefaults = () => parseCodexDefaults(readAgentDefaults("codex"));

/** Settings are chosen for a canvas, or while there is none, for a computer. */
const settingsKey = ({ currentCanvasId, codexComputer }: AppState): string =>
  currentCanvasId ?? `${noCanvas}/${codexComputer}`;

/** For the next message, and for sessions that begin here from now on. */
export const pickSettings = (settings: RemoteSettings): void => {
  const { permissionMode } = settings;
  saveDefaults(settings);
  if (permissionMode !== codexOptions()?.settings.permissionMode) saveAgentDefaults("codex", { permissionMode });
  codexStore.setState({ settings: { key: settingsKey(appStore.getState()), settings } });
};

/** A computer may have told of full access for its session. New ones have it only where the user has agreed to that here. */
const saveDefaults = ({ effort, permissionMode }: RemoteSettings): void =>
  saveAgentDefaults("codex", permissionMode === "danger-full-access" ? { effort } : { effort, permissionMode });

const togglesOf = ({ currentCanvasId }: AppState, { toggles }: CodexState): CodexToggles =>
  toggles.get(currentCanvasId ?? noCanvas) ?? { fast: codexDefaults().fast, goal: false };

export const changeToggles = (changes: Partial<CodexToggles>): void => {
  const state = appStore.getState();
  if (changes.fast !== undefined) saveAgentDefaults("codex", { fast: changes.fast });
  codexStore.setState((codex) => ({
    toggles: withEntry(codex.toggles, state.currentCanvasId ?? noCanvas, { ...togglesOf(state, codex), ...changes }),
  }));
};

/** A canvas that a message creates goes on with what was chosen for that message. */
export const carryChoicesTo = (canvasId: string, settings: RemoteSettings): void =>
  codexStore.setState(({ toggles }) => {
    const chosen = toggles.get(noCanvas);
    return {
      settings: { key: canvasId, settings },
      toggles: chosen && !toggles.has(canvasId) ? withEntry(toggles, canvasId, chosen) : toggles,
    };
  });

/** What was sent becomes usual. A goal is for one message; if it was set again in the meantime, that is for the next. */
export const keepChoices = (canvasId: string, { settings, toggles: sentWith }: CodexOptions): void => {
  saveDefaults(settings);
  saveAgentDefaults("codex", { fast: sentWith.fast });
  codexStore.setState(({ toggles }) => {
    const isDone = sentWith.goal && toggles.get(canvasId) === sentWith;
    return isDone ? { toggles: withEntry(toggles, canvasId, { ...sentWith, goal: false }) } : {};
  });
};

/** For a message that has come back to the field. */
export const returnGoal = (canvasId: string): void =>
  codexStore.setState(({ toggles }) => {
    const { fast } = codexDefaults();
    return { toggles: withEntry(toggles, canvasId, { fast, ...toggles.get(canvasId), goal: true }) };
  });

/** Each new canvas begins with the usual choices. */
export const forgetChoicesWithoutCanvas = (): void =>
  codexStore.setState(({ toggles }) => ({ toggles: withoutEntry(toggles, noCanvas) }));
