import { useEffect } from "react";
import type { ClaudeSettings } from "#engine/remote/devices/device-records.ts";
import type { AppState } from "#ui/store/app-state.ts";
import { appStore, useAppStore } from "#ui/store/app-store.ts";
import { saveAgentDefaults } from "../agent/agent-defaults.ts";
import { useAgentTarget } from "../agent/target/agent-target.ts";
import { type ClaudeOptions, claudeOptionsOf } from "./claude-options.ts";
import {
  type ClaudeSessionSettings,
  parseClaudeSettings,
  readClaudeCanvasSettings,
  readClaudeDefaults,
  saveClaudeSettings,
} from "./claude-settings.ts";
import { type ClaudeState, claudeStore, type NextMessage, plainMessage, useClaudeStore } from "./claude-store.ts";

/** What there is to choose from, and what holds for the next message. */
export const useClaudeOptions = (): ClaudeOptions => {
  const canvasId = useAppStore(({ currentCanvasId }) => currentCanvasId);
  const chosen = useClaudeStore(({ settings }) => settings);
  const claude = useAgentTarget(({ target }) => target?.device?.snapshot.claudeCode);
  return claudeOptionsOf(settingsOf(canvasId, chosen), claude);
};

/** The user's wishes, whatever the computer makes of them. */
export const wantedSettings = (): ClaudeSessionSettings =>
  settingsOf(appStore.getState().currentCanvasId, claudeStore.getState().settings);

const settingsOf = (canvasId: string | null, chosen: ClaudeState["settings"]): ClaudeSessionSettings => {
  if (chosen?.canvasId === canvasId) return chosen.settings;
  return (canvasId !== null && readClaudeCanvasSettings(canvasId)) || readClaudeDefaults();
};

/** The user's own choice. */
export const changeSettings = (changes: Partial<ClaudeSessionSettings>): void => {
  const canvasId = appStore.getState().currentCanvasId;
  const settings = { ...wantedSettings(), ...changes };
  saveClaudeSettings(canvasId, settings);
  saveAgentDefaults("claude", changes);
  claudeStore.setState({ settings: { canvasId, settings } });
};

/** A session that was begun elsewhere goes on as it ran there, until something else is chosen for it here. */
export const adoptSettings = (canvasId: string, reported: ClaudeSettings): void => {
  const settings = readClaudeCanvasSettings(canvasId) ? null : parseClaudeSettings({ ...reported });
  if (settings) claudeStore.setState({ settings: { canvasId, settings } });
};

export const nextMessage = (): NextMessage => messageAt(placeOf(appStore.getState()), claudeStore.getState());

export const useNextMessage = (): NextMessage => {
  const place = useAppStore(placeOf);
  return useClaudeStore((state) => messageAt(place, state));
};

export const changeNextMessage = (changes: Partial<NextMessage>): void =>
  claudeStore.setState({ next: { place: placeOf(appStore.getState()), message: { ...nextMessage(), ...changes } } });

/** Who turns to another canvas or computer finds nothing left of these choices on coming back. */
export const useNextMessageEndsWithPlace = (): void => {
  const place = useAppStore(placeOf);
  useEffect(
    () => () => {
      if (placeOf(appStore.getState()) === place) return;
      claudeStore.setState(({ next }) => (next?.place === place ? { next: null } : {}));
    },
    [place],
  );
};

const messageAt = (place: string, { next }: ClaudeState): NextMessage =>
  next?.place === place ? next.message : plainMessage;

const placeOf = ({ currentCanvasId, claudeComputer }: AppState): string => placeKey(currentCanvasId, claudeComputer);

const placeKey = (canvasId: string | null, computer: string): string => `${canvasId ?? ""}/${computer}`;

/** A canvas that a message creates goes on with what was chosen for that message. */
export const carryChoicesTo = (canvasId: string, settings: ClaudeSessionSettings, message: NextMessage): void => {
  saveClaudeSettings(canvasId, settings);
  const place = placeKey(canvasId, appStore.getState().claudeComputer);
  claudeStore.setState(({ next }) => (next?.message === message ? { next: { place, message } } : {}));
};

/** After a message has left from here, its settings are the usual ones. */
export const keepChoices = (canvasId: string, sentWith: NextMessage): void => {
  const settings = settingsOf(canvasId, claudeStore.getState().settings);
  saveClaudeSettings(canvasId, settings);
  claudeStore.setState({ settings: { canvasId, settings } });
  endNextMessage(sentWith);
};

/** For a message that has come back to the field. What has been chosen for another since then stays. */
export const returnNextMessage = (canvasId: string, sentWith: NextMessage): void => {
  const place = placeKey(canvasId, appStore.getState().claudeComputer);
  claudeStore.setState(({ next }) => {
    const isFree = next === null || (next.place === place && (next.message === sentWith || !isSpecial(next.message)));
    return isFree && isSpecial(sentWith) ? { next: { place, message: { ...sentWith } } } : {};
  });
};

const isSpecial = ({ goal, command }: NextMessage): boolean => goal || command !== null;

/** A goal or a command is for one message. One that was chosen again in the meantime is for the next. */
export const endNextMessage = (sentWith: NextMessage): void =>
  claudeStore.setState(({ next }) =>
    next?.message === sentWith ? { next: { ...next, message: { ...sentWith, goal: false, command: null } } } : {},
  );
