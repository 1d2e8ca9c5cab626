/*
 * Turns a draft or a native command into a message for Claude Code and sends it. Both ways run
 * through one submit function, which hands submitDraft a check and a composing function. The
 * message is composed from the agent target, the wanted settings and the next message's choices,
 * all read from stores at that moment. After a successful send the choices are kept for the canvas
 * that the result names.
 */
import { type ClaudeReference, type CodexReference, claudeReferenceKinds } from "#engine/remote/commands/envelope.ts";
import { claudeCodeProviderId } from "#engine/shared/identifiers.ts";
import { parseSlashCommand } from "#ui/agent/slash/slash-parse.ts";
import type { MessageToSend, SendResult } from "#ui/store/sending/send-types.ts";
import { goalOf } from "../agent/goal.ts";
import { lengthRefusal } from "../agent/length-refusal.ts";
import { liveInputStore } from "../agent/live-input/live-input-store.ts";
import { carryReferencesTo, referencesIn } from "../agent/references/reference-store.ts";
import { agentTargetStore } from "../agent/target/agent-target.ts";
import { takesMessages } from "../agent/target/takes-messages.ts";
import type { ComposerMode, Draft } from "../draft/composer-mode.ts";
import { submitDraft } from "../draft/submit-draft.ts";
import { claudeAttachmentRules, computerRefusal } from "./claude-attachments.ts";
import { carryChoicesTo, keepChoices, nextMessage, returnNextMessage, wantedSettings } from "./claude-choices.ts";
import { claudeOptionsOf, settingsForComputer } from "./claude-options.ts";
import { claudeStore } from "./claude-store.ts";
import { contentOf } from "./message-content.ts";

/** Messages to Claude Code on one of the user's computers. */
export const claudeMode: ComposerMode = {
  name: "claude-code",
  // ClaudeNotes tells the user about a refusal from the same computerRefusal check, so the two
  // should change together.
  canSend: ({ text, attachments }) => {
    const message = nextMessage();
    // The length is measured on contentOf, the content that will be sent, and not on the bare
    // text. A message marked as a goal also needs a text from which goalOf gets something.
    if (!takesMessages() || lengthRefusal(contentOf(text, message)) || (message.goal && !goalOf(text))) return false;
    const computer = agentTargetStore.getState().target?.device?.snapshot;
    // A draft without attachments passes whatever the computer says about files.
    return attachments.length === 0 || computerRefusal(computer, attachments) === null;
  },
  stores: [agentTargetStore, claudeStore],
  // The inner submit is the function further down, not this property. The content is built only
  // when submitDraft asks for it, from the choices of that moment.
  submit: () =>
    submit(claudeMode, ({ text, attachments }) => composeMessage(contentOf(text, nextMessage()), attachments)),
  attachmentRules: claudeAttachmentRules,
};

/** Sends a command of Claude Code's own as it is, in place of the draft. */
export const submitCommand = (content: string): Promise<SendResult | null> =>
  submit({ name: "claude-code", canSend: () => takesMessages() && !lengthRefusal(content) }, () =>
    composeMessage(content, []),
  );

const submit = async (
  mode: Pick<ComposerMode, "name" | "canSend">,
  compose: (draft: Draft) => MessageToSend | null,
): Promise<SendResult | null> => {
  // One snapshot serves both outcomes: it is what gets returned to the canvas or kept with it.
  // Reading it after the await could pick up choices already made for a later message.
  const sentWith = nextMessage();
  const sent = await submitDraft(mode, compose, (canvasId) => returnNextMessage(canvasId, sentWith));
  // A null result keeps no choices and leaves the live input's notice standing.
  if (sent) keepChoices(sent.canvasId, sentWith);
  if (sent) liveInputStore.setState({ notice: null });
  return sent;
};

const composeMessage = (content: string, attachments: Draft["attachments"]): MessageToSend | null => {
  const { target } = agentTargetStore.getState();
  // No target means no message: null goes back to submitDraft.
  if (!target) return null;
  const { device, directory, newSession } = target;
  const claude = device?.snapshot.claudeCode;
  const wanted = wantedSettings();
  // These settings are fitted to what the computer reports, whereas wanted stays as the user chose
  // it.
  const { settings } = claudeOptionsOf(wanted, claude);
  const message = nextMessage();
  // The session to resume and the remote target are given only for a new session, the latter also
  // needing a device. A slash command is not sent as a goal, even when the next message is marked
  // as one.
  return {
    content,
    providerId: claudeCodeProviderId,
    model: settings.model,
    attachments,
    execution: {
      type: "claude-code",
      ...settingsForComputer(settings, claude),
      mentions: referencesIn(content).flatMap(claudeReference),
      goal: message.goal && parseSlashCommand(content) === null,
      resumeSessionId: newSession ? message.session?.id : undefined,
      remoteTarget: newSession && device ? { deviceId: device.id, epoch: device.epoch, directory } : undefined,
    },
    // Carries the unfitted wishes along, so a choice that this computer cannot meet is not lost on
    // the new canvas.
    onCanvasCreated: (canvasId) => {
      carryChoicesTo(canvasId, wanted, message);
      carryReferencesTo(canvasId, content);
    },
  };
};

/** The draft may have been begun for Codex, which knows more kinds. */
const claudeReference = ({ kind, name, path }: CodexReference): readonly ClaudeReference[] => {
  // Finding the kind in Claude's own list also narrows its type. An unknown kind yields an empty
  // array, which flatMap drops from the mentions without failing the message.
  const known = claudeReferenceKinds.find((other) => other === kind);
  return known ? [{ kind: known, name, path }] : [];
};
