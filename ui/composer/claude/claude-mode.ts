import { maxRemoteTextLength } from "#engine/remote/commands/envelope.ts";
import { claudeCodeProviderId } from "#engine/shared/identifiers.ts";
import { parseSlashCommand } from "#ui/agent/slash/slash-parse.ts";
import { appStore } from "#ui/store/app-store.ts";
import { isLiveInputBlocked } from "#ui/store/sending/send-message.ts";
import type { MessageToSend } from "#ui/store/sending/send-types.ts";
import { agentTargetStore } from "../agent/target/agent-target.ts";
import { goalOf } from "../codex/codex-settings.ts";
import { selectedCard } from "../draft/canvas-facts.ts";
import type { ComposerMode, Draft } from "../draft/composer-mode.ts";
import { submitDraft } from "../draft/submit-draft.ts";
import { areTaken, claudeAttachmentRules } from "./claude-attachments.ts";
import { carryChoicesTo, keepChoices, nextMessage, wantedSettings } from "./claude-choices.ts";
import { claudeOptionsOf, settingsForComputer } from "./claude-options.ts";
import type { NextMessage } from "./claude-store.ts";

/** Messages to Claude Code on one of the user's computers. */
export const claudeMode: ComposerMode = {
  name: "claude-code",
  canSend: ({ text, attachments }) => {
    const state = appStore.getState();
    const { target } = agentTargetStore.getState();
    const delivery = selectedCard(state)?.delivery;
    if (!target?.ready || (delivery && delivery.state !== "sent") || isLiveInputBlocked(state)) return false;
    const message = nextMessage();
    if (target.newSession && !target.directory.trim()) return false;
    if (contentOf(text, message).length > maxRemoteTextLength || (message.goal && !goalOf(text))) return false;
    return areTaken(attachments, target.device?.snapshot);
  },
  submit: async () => {
    const message = nextMessage();
    const sent = await submitDraft(claudeMode, composeMessage);
    if (sent) keepChoices(sent.canvasId, message);
    return sent;
  },
  attachmentRules: claudeAttachmentRules,
};

/** The text with the command that was chosen for it, unless it was typed in front already. */
export const contentOf = (text: string, { command }: Pick<NextMessage, "command">): string =>
  command === null || parseSlashCommand(text)?.name === command ? text : `/${command} ${text.trim()}`;

const composeMessage = ({ text, attachments }: Draft): MessageToSend | null => {
  const { target } = agentTargetStore.getState();
  if (!target) return null;
  const { device, directory, newSession } = target;
  const claude = device?.snapshot.claudeCode;
  const wanted = wantedSettings();
  const { settings } = claudeOptionsOf(wanted, claude);
  const message = nextMessage();
  const content = contentOf(text, message);
  return {
    content,
    providerId: claudeCodeProviderId,
    model: settings.model,
    attachments,
    execution: {
      type: "claude-code",
      ...settingsForComputer(settings, claude),
      goal: message.goal && parseSlashCommand(content) === null,
      resumeSessionId: newSession ? message.session?.id : undefined,
      remoteTarget: newSession && device ? { deviceId: device.id, epoch: device.epoch, directory } : undefined,
    },
    onCanvasCreated: (canvasId) => carryChoicesTo(canvasId, wanted, message),
  };
};
