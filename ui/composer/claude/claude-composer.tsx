/*
 * Puts together the composer for Claude Code by handing ComposerFrame the target rows, toolbars,
 * field attributes, labels and panels. What it shows comes from the agent target and the next
 * message, both read through hooks, so it follows changes in either. The reference picker and the
 * commands share one ref to the textarea and therefore work on the same field. Pasted or dropped
 * files leave the field's normal path and go to addFiles.
 */
import { type ClipboardEvent, type DragEvent, useRef } from "react";
import { useLanguage } from "#engine/language/use-language.ts";
import { claudeReferenceKinds } from "#engine/remote/commands/envelope.ts";
import { SideChatButton } from "#ui/agent/side-chat/side-chat-button.tsx";
import { LiveInputControls, useQueueAction } from "../agent/live-input/live-input-controls.tsx";
import { LiveInputQueue } from "../agent/live-input/live-input-queue.tsx";
import { useReferencePicker } from "../agent/references/use-reference-picker.tsx";
import { SessionStatus } from "../agent/session-status.tsx";
import { stopOnEscape } from "../agent/stop-on-escape.ts";
import { isOutOfReach, useAgentTarget } from "../agent/target/agent-target.ts";
import { AgentTargetRows } from "../agent/target/agent-target-rows.tsx";
import { ComposerFrame, type ComposerPlace } from "../parts/composer-frame.tsx";
import { addFiles, computerRefusal } from "./claude-attachments.ts";
import { useNextMessage } from "./claude-choices.ts";
import { ClaudeContextLine } from "./claude-context-line.tsx";
import { claudeLiveInput, describeWaiting, isNoCommand, stopLabelOf } from "./claude-live-input.ts";
import { claudeMode } from "./claude-mode.ts";
import { ClaudeNotes } from "./claude-notes.tsx";
import { loadClaudeReferences } from "./claude-requests.ts";
import { ClaudeSelects } from "./claude-selects.tsx";
import { ClaudeToggles } from "./claude-toggles.tsx";
import { useClaudeCommands } from "./commands/use-claude-commands.tsx";
import { PausedQueue } from "./paused-queue.tsx";
import { ResumedSession } from "./resumed-session.tsx";
import { useClaudeHistory } from "./use-claude-history.tsx";

export const ClaudeComposer = (place: ComposerPlace) => {
  const { t } = useLanguage();
  const { session } = useNextMessage();
  // Without a target the list counts as empty, which gives the plain "Stop" label.
  const stopLabel = useAgentTarget(({ target }) => stopLabelOf(target?.waiting ?? []));
  // Asked without attachments, so the answer concerns the computer itself; ClaudeNotes asks again
  // with the files that are pending.
  const attachmentRefusal = useAgentTarget(({ target }) => computerRefusal(target?.device?.snapshot));
  const isRemoteOffline = useAgentTarget(isOutOfReach);
  // Gives way to commands.sendAction whenever the commands have one, because of the ?? in
  // sendAction below.
  const queueAction = useQueueAction(claudeLiveInput);
  const field = useRef<HTMLTextAreaElement>(null);
  const references = useReferencePicker({
    engine: "claude-code",
    kinds: claudeReferenceKinds,
    loadCatalog: loadClaudeReferences,
    field,
  });
  const history = useClaudeHistory();
  // Has to come after the reference picker and the history, since it takes prepareSkill from one
  // and chooseExport from the other.
  const commands = useClaudeCommands({
    field,
    resolveSkill: references.prepareSkill,
    onSent: place.onMessageSent,
    chooseExport: history.chooseExport,
  });
  // Handed to the history toolbar, so that the history can close what the other two hooks have
  // open.
  const closeLists = (): void => {
    references.close();
    commands.dismissAndClear();
  };
  return (
    <ComposerFrame
      {...place}
      mode={claudeMode}
      context={<ClaudeContextLine />}
      target={(collapseButton) => (
        <>
          <AgentTargetRows
            engine="claude-code"
            modeChoice={place.modeChoice}
            trailingControls={
              <>
                <SideChatButton />
                {collapseButton}
              </>
            }
            resumedSession={session && <ResumedSession session={session} />}
          />
          <SessionStatus />
        </>
      )}
      isRemoteOffline={isRemoteOffline}
      tools={
        <>
          <ClaudeToggles />
          {references.toolbar}
          {commands.toolbar}
          {history.toolbar(closeLists)}
        </>
      }
      attachmentRefusal={attachmentRefusal}
      selects={<ClaudeSelects />}
      field={{
        placeholder: t("描述要 Claude Code 完成的任务…", "Describe the task for Claude Code…"),
        ...references.fieldAttributes,
        ...commands.fieldAttributes,
        ref: field,
        // The first handler to return something truthy ends the chain, so an Escape taken by the
        // commands or the picker does not reach stopOnEscape. These handlers stand after the two
        // spreads because later attributes win: placed before them, they could be replaced by a
        // handler of the same name.
        onKeyDown: (event) => commands.onKeyDown(event) || references.onKeyDown(event) || stopOnEscape(event),
        onPaste: (event: ClipboardEvent) => addTransferred(event, event.clipboardData),
        onDrop: (event: DragEvent) => addTransferred(event, event.dataTransfer),
      }}
      sendAction={commands.sendAction ?? queueAction}
      sendLabels={{
        stop: stopLabel,
        stopping: t("正在停止…", "Stopping…"),
        sending: t("正在发送…", "Sending…"),
      }}
    >
      <ClaudeNotes />
      <PausedQueue />
      <LiveInputQueue engine={claudeLiveInput} describe={describeWaiting} canJoin={isNoCommand} />
      {references.panel}
      {commands.panel}
      {history.panel((typed) => commands.openPanel("export", typed))}
      {!commands.isActive && <LiveInputControls engine={claudeLiveInput} />}
    </ComposerFrame>
  );
};

/** Text goes into the field as ever. */
const addTransferred = (event: ClipboardEvent | DragEvent, { files }: DataTransfer): void => {
  // Leaving before preventDefault keeps the browser's own insertion for a paste or drop of plain
  // text.
  if (files.length === 0) return;
  // Cancels the whole transfer: text that comes along with files is not inserted either. For a
  // dropped file, this also keeps the browser from opening it.
  event.preventDefault();
  // Else the window would take them, too.
  event.stopPropagation();
  // The list is copied into an array while the event is still being handled, because a browser
  // empties the DataTransfer afterwards and addFiles may go on longer than that.
  void addFiles([...files]);
};
