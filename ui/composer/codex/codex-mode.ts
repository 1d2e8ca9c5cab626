import { codexAgentProviderId } from "#engine/shared/identifiers.ts";
import { appStore } from "#ui/store/app-store.ts";
import type { MessageToSend } from "#ui/store/sending/send-types.ts";
import { goalOf } from "../agent/goal.ts";
import { lengthRefusal } from "../agent/length-refusal.ts";
import { agentTargetStore } from "../agent/target/agent-target.ts";
import { takesMessages } from "../agent/target/takes-messages.ts";
import { selectedCard } from "../draft/canvas-facts.ts";
import type { ComposerMode, Draft } from "../draft/composer-mode.ts";
import { submitDraft } from "../draft/submit-draft.ts";
import { carryReferencesTo, referencesIn } from "../references/reference-store.ts";
import { type CodexReader, canCodexRead, codexAttachmentRules } from "./codex-attachments.ts";
import { carryChoicesTo, codexOptions, keepChoices } from "./codex-choices.ts";

/** Messages to Codex on one of the user's computers. */
export const codexMode: ComposerMode = {
  name: "codex",
  canSend: (draft) => {
    if (!takesMessages() || lengthRefusal(draft.text.trim())) return false;
    if (codexOptions()?.toggles.goal && !goalOf(draft.text)) return false;
    return canCodexRead(draft.attachments, codexReader());
  },
  submit: async () => {
    const options = codexOptions();
    const sent = await submitDraft(codexMode, composeMessage);
    if (sent && options) keepChoices(sent.canvasId, options);
    return sent;
  },
  get attachmentRules() {
    return codexAttachmentRules(codexReader());
  },
};

export const codexReader = (): CodexReader => ({
  abilities: agentTargetStore.getState().target?.device?.snapshot ?? {},
  model: codexOptions()?.model,
});

const composeMessage = ({ text, attachments }: Draft): MessageToSend | null => {
  const state = appStore.getState();
  const { target } = agentTargetStore.getState();
  const options = codexOptions();
  if (!target || !options) return null;
  const { device, directory, newSession } = target;
  const { toggles } = options;
  return {
    content: text.trim(),
    providerId: codexAgentProviderId,
    model: options.settings.model ?? selectedCard(state)?.model ?? "",
    attachments,
    execution: {
      type: "codex",
      remoteSettings: options.settings,
      mentions: referencesIn(text),
      fast: toggles.fast && options.fastOffered,
      goal: toggles.goal ? goalOf(text) : undefined,
      remoteTarget: newSession && device ? { deviceId: device.id, epoch: device.epoch, directory } : undefined,
    },
    onCanvasCreated: (canvasId) => {
      carryChoicesTo(canvasId, options.settings);
      carryReferencesTo(canvasId, text);
    },
  };
};
