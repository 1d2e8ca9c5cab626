/*
 * Puts together the composer for Codex agent sessions from shared agent parts and Codex's own.
 * CodexFollower carries the effects that must outlast the visible composer, while CodexComposer
 * lays out one ComposerFrame around a single text field. References and commands share that field
 * through a ref, and where they compete, commands go first: for keys, field attributes and the
 * send button. Target and options are read through selectors and changed through changeToggles and
 * pickSettings, so no component here keeps a setting in its own state.
 */
import { useEffect, useRef } from "react";
import { useLanguage } from "#engine/language/use-language.ts";
import { codexReferenceKinds } from "#engine/remote/commands/envelope.ts";
import { SideChatButton } from "#ui/agent/side-chat/side-chat-button.tsx";
import { useAppStore } from "#ui/store/app-store.ts";
import { OnDemand } from "#ui/store/on-demand.tsx";
import { AgentModeToggles } from "../agent/agent-mode-toggles.tsx";
import { FollowAgentTarget } from "../agent/follow-agent-target.tsx";
import { LiveInputControls, useQueueAction } from "../agent/live-input/live-input-controls.tsx";
import { LiveInputQueue } from "../agent/live-input/live-input-queue.tsx";
import { useReferencePicker } from "../agent/references/use-reference-picker.tsx";
import { SelectedSideChat } from "../agent/selected-side-chat.tsx";
import { SessionStatus } from "../agent/session-status.tsx";
import { stopOnEscape } from "../agent/stop-on-escape.ts";
import { isOutOfReach, useAgentTarget } from "../agent/target/agent-target.ts";
import { AgentTargetRows } from "../agent/target/agent-target-rows.tsx";
import { useIsSending } from "../draft/draft-store.ts";
import { addDroppedFiles, useDroppedFiles } from "../draft/dropped-files.ts";
import { isVoiceLive, stopVoice, useVoiceStore } from "../draft/voice-store.ts";
import { ComposerFrame, type ComposerPlace } from "../parts/composer-frame.tsx";
import { Note } from "../parts/note.tsx";
import { changeToggles, forgetChoicesWithoutCanvas, pickSettings, useCodexOptions } from "./codex-choices.ts";
import { CodexContextLine } from "./codex-context-line.tsx";
import { codexLiveInput, describeWaiting, stopLabelOf } from "./codex-live-input.ts";
import { codexMode } from "./codex-mode.ts";
import { CodexNotes } from "./codex-notes.tsx";
import { loadCodexReferences } from "./codex-references.ts";
import { useCodexCommands } from "./commands/use-codex-commands.tsx";
import { SessionSelects } from "./session-selects.tsx";
import { useCodexHistory } from "./use-codex-history.tsx";
import { voiceCode } from "./voice/use-voice-conversation.ts";
import { VoiceButton } from "./voice/voice-button.tsx";

/** What goes on as long as the canvas is Codex's, whether or not its composer is in sight. */
export const CodexFollower = () => {
  // As a boolean this stays true when one canvas is swapped for another, so the effect below runs
  // on mount and when a canvas appears or goes away, not on each switch.
  const hasCanvas = useAppStore(({ currentCanvasId }) => currentCanvasId !== null);
  useEffect(() => {
    if (!hasCanvas) forgetChoicesWithoutCanvas();
  }, [hasCanvas]);
  // Returned, not called: stopVoice becomes the cleanup and runs when the follower unmounts.
  // Calling it in the effect body would end voice at mount instead.
  useEffect(() => stopVoice, []);
  useDroppedFiles(addFiles);
  return (
    <>
      <FollowAgentTarget engine="codex" />
      <SelectedSideChat engine="codex" />
    </>
  );
};

/**
 * Reads the rules at the drop, not at module load, because attachmentRules is a getter over the
 * current model and computer. Standing outside the component, the function keeps one identity
 * across renders.
 */
const addFiles = (files: readonly File[]): Promise<void> => addDroppedFiles(codexMode.attachmentRules, files);

export const CodexComposer = (place: ComposerPlace) => {
  const { t } = useLanguage();
  const stopLabel = useAgentTarget(({ target }) => stopLabelOf(target?.waiting ?? []));
  const isRemoteOffline = useAgentTarget(isOutOfReach);
  const isTalking = useVoiceStore(isVoiceLive);
  const queueAction = useQueueAction(codexLiveInput);
  const field = useRef<HTMLTextAreaElement>(null);
  const references = useReferencePicker({
    engine: "codex",
    kinds: codexReferenceKinds,
    loadCatalog: loadCodexReferences,
    field,
  });
  // Has to follow the reference picker, whose prepareSkill it needs to resolve a skill. Its field
  // attributes are spread after those of the references, so they win where both set the same one.
  const commands = useCodexCommands({ field, resolveSkill: references.prepareSkill, onSent: place.onMessageSent });
  const history = useCodexHistory(() => {
    references.close();
    commands.dismissAndClear();
  });
  return (
    <ComposerFrame
      {...place}
      mode={codexMode}
      context={<CodexContextLine />}
      target={(collapseButton) => (
        <>
          <AgentTargetRows
            engine="codex"
            modeChoice={place.modeChoice}
            trailingControls={
              <>
                <VoiceButton onCardCreated={place.onVoiceCardCreated} />
                <SideChatButton />
                {collapseButton}
              </>
            }
          />
          <SendingLine />
          <SessionStatus />
        </>
      )}
      isRemoteOffline={isRemoteOffline}
      tools={
        <>
          <CodexToggles />
          {references.toolbar}
          {commands.toolbar}
          {history.toolbar}
        </>
      }
      selects={<CodexSelects />}
      field={{
        placeholder: t("描述要 Codex Agent 完成的任务…", "Describe the task for Codex Agent…"),
        ...references.fieldAttributes,
        ...commands.fieldAttributes,
        ref: field,
        // A truthy result means the key was taken and ends the chain. Escape therefore reaches
        // stopOnEscape only if neither commands nor references used it; in another order, an
        // Escape meant for a picker could stop the run. Standing after both spreads, this also
        // replaces any onKeyDown among them.
        onKeyDown: (event) => commands.onKeyDown(event) || references.onKeyDown(event) || stopOnEscape(event),
      }}
      sendAction={commands.sendAction ?? queueAction}
      sendLabels={{ stop: stopLabel }}
    >
      <CodexNotes />
      <LiveInputQueue engine={codexLiveInput} describe={describeWaiting} />
      {references.panel}
      {commands.panel}
      {history.panel}
      {isTalking && <OnDemand code={voiceCode}>{({ VoiceStatus }) => <VoiceStatus />}</OnDemand>}
      {!commands.isActive && <LiveInputControls engine={codexLiveInput} />}
    </ComposerFrame>
  );
};

/** Before its card stands on the canvas. */
const SendingLine = () => {
  const { t } = useLanguage();
  const isSending = useIsSending();
  // That takes the draft along to a new canvas, and sends nothing.
  const isTalking = useVoiceStore(isVoiceLive);
  const name = useAgentTarget(({ target }) => target?.device?.name);
  // The sentence needs a device name, so without a target or a named device nothing is shown even
  // during a send.
  if (!isSending || isTalking || !name) return null;
  return (
    <Note role="status">
      {t(`正在将消息交给 ${name}，等待电脑确认…`, `Sending to ${name}; waiting for the computer to confirm…`)}
    </Note>
  );
};

/**
 * Each click writes the opposite of what is drawn. Plan is read from the settled settings because
 * it can come from the chosen settings as well as from the toggle. Turning it off therefore writes
 * "default" outright: codexOptionsOf treats an undefined toggle as no opinion, and a chosen "plan"
 * would show through again.
 */
const CodexToggles = () => {
  const options = useCodexOptions();
  const isReady = useAgentTarget(({ target }) => target?.ready === true);
  const { fast, goal } = options?.toggles ?? { fast: false, goal: false };
  const isPlanning = options?.settings.collaborationMode === "plan";
  return (
    <AgentModeToggles
      engine="codex"
      fast={fast}
      goal={goal}
      plan={isPlanning}
      onFast={() => changeToggles({ fast: !fast })}
      onGoal={() => changeToggles({ goal: !goal })}
      onPlan={() => changeToggles({ collaborationMode: isPlanning ? "default" : "plan" })}
      disabled={!isReady}
      fastDisabled={!options?.fastOffered}
    />
  );
};

const CodexSelects = () => {
  const options = useCodexOptions();
  const isReady = useAgentTarget(({ target }) => target?.ready === true);
  // The fallback to an empty list is applied outside the selector. An array made inside it would
  // be a new object on each call and look like a change.
  const models = useAgentTarget(({ target }) => target?.device?.snapshot.models);
  return (
    <SessionSelects models={models ?? []} value={options?.settings ?? {}} disabled={!isReady} onChange={pickSettings} />
  );
};
