import { createStore, useStore } from "zustand";
import type { CodexReference } from "#engine/remote/commands/envelope.ts";
import { currentDraftKey, draftKey } from "#ui/store/account/attachment-drafts.ts";
import { appStore, useAppStore } from "#ui/store/app-store.ts";
import { withEntry } from "#ui/store/immutable-updates.ts";
import { type AgentTarget, agentTargetStore, useAgentTarget } from "../target/agent-target.ts";
import { filterActiveReferences } from "./reference-text.ts";

/**
 * What was picked, by `scopeOf`. Whether it still counts, the draft's text says. It outlasts the views, as drafts do.
 */
const referenceStore = createStore<{ readonly picked: ReadonlyMap<string, readonly CodexReference[]> }>(() => ({
  picked: new Map(),
}));

const none: readonly CodexReference[] = [];

/** Paths mean something in one draft, and on one computer in one folder. Null while there is no computer to ask. */
const scopeOf = (key: string, target: AgentTarget | null): string | null => {
  if (!target?.scope?.online) return null;
  const { device, directory } = target.scope;
  return [key, device.id, device.epoch, directory].join("/");
};

export const useReferenceScope = (): string | null => {
  const key = useAppStore(currentDraftKey);
  return useAgentTarget(({ target }) => scopeOf(key, target));
};

export const usePickedReferences = (scope: string | null): readonly CodexReference[] =>
  useStore(referenceStore, ({ picked }) => picked.get(scope ?? "") ?? none);

export const setPickedReferences = (scope: string, references: readonly CodexReference[]): void =>
  referenceStore.setState(({ picked }) => ({ picked: withEntry(picked, scope, references) }));

/** What goes along with the draft that is shown, when it has this text. */
export const referencesIn = (text: string): readonly CodexReference[] => {
  const scope = scopeOf(currentDraftKey(appStore.getState()), agentTargetStore.getState().target);
  return filterActiveReferences(text, referenceStore.getState().picked.get(scope ?? "") ?? none);
};

/** A draft that moves to a new canvas keeps what it refers to. */
export const carryReferencesTo = (canvasId: string, text: string): void => {
  const scope = scopeOf(draftKey(canvasId, null), agentTargetStore.getState().target);
  if (scope !== null) setPickedReferences(scope, referencesIn(text));
};

export const resetReferenceStore = (): void => referenceStore.setState(referenceStore.getInitialState(), true);
