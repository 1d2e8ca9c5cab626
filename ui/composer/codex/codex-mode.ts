/*
 * Turns a draft or a typed command into a message for Codex and sends it. codexMode.submit and
 * submitTurnCommand both go through the local submit, which differs for them only in the check and
 * in how the message is composed. composeMessage reads target, options and selected card from the
 * stores when it runs, so callers pass no settings along. Once a message is sent, its options are
 * kept under the canvas it went to.
 */
import type { TurnCommand } from "#engine/remote/commands/envelope.ts";
import { codexAgentProviderId } from "#engine/shared/identifiers.ts";
import { appStore } from "#ui/store/app-store.ts";
import type { MessageToSend, SendResult } from "#ui/store/sending/send-types.ts";
import { goalOf } from "../agent/goal.ts";
import { lengthRefusal } from "../agent/length-refusal.ts";
import { liveInputStore } from "../agent/live-input/live-input-store.ts";
import { carryReferencesTo, referencesIn } from "../agent/references/reference-store.ts";
import { agentTargetStore } from "../agent/target/agent-target.ts";
import { takesMessages } from "../agent/target/takes-messages.ts";
import { selectedCard } from "../draft/canvas-facts.ts";
import type { ComposerMode, Draft } from "../draft/composer-mode.ts";
import { submitDraft } from "../draft/submit-draft.ts";
import { type CodexReader, canCodexRead, codexAttachmentRules } from "./codex-attachments.ts";
import { carryChoicesTo, codexOptions, keepChoices, returnGoal } from "./codex-choices.ts";
import { codexStore } from "./codex-store.ts";

/** Messages to Codex on one of the user's computers. */
export const codexMode: ComposerMode = {
  name: "codex",
  canSend: (draft) => {
    if (!takesCodexMessages() || lengthRefusal(draft.text.trim())) return false;
    // With the goal toggle on, the text itself must be usable as a goal; otherwise sending is
    // refused, even if the same text would do as a plain message.
    if (codexOptions()?.toggles.goal && !goalOf(draft.text)) return false;
    return canCodexRead(draft.attachments, codexReader());
  },
  stores: [agentTargetStore, codexStore],
  // The object names itself here, which works because the arrow function runs only after the
  // constant is set.
  submit: () => submit(codexMode, (draft) => composeMessage(draft)),
  get attachmentRules() {
    // Worked out at each read, so the rules follow a change of model or computer. Copying
    // codexMode with a spread would freeze them at that moment.
    return codexAttachmentRules(codexReader());
  },
};

/** Whether Codex could take a message from here now, whatever is in it. A new session begins with a model that is known. */
export const takesCodexMessages = (): boolean =>
  takesMessages() && (!agentTargetStore.getState().target?.newSession || codexOptions()?.model !== undefined);

/** Has Codex do something of its own in a card. It takes the place of the draft, which is the command that was typed. */
export const submitTurnCommand = (command: TurnCommand): Promise<SendResult | null> =>
  submit({ name: "codex", canSend: takesCodexMessages }, () =>
    composeMessage({ text: commandText(command), attachments: [] }, command),
  );

const submit = async (
  mode: Pick<ComposerMode, "name" | "canSend">,
  compose: (draft: Draft) => MessageToSend | null,
): Promise<SendResult | null> => {
  // Taken before the await, because toggles and canvas can change while the message is under way.
  // What is kept afterwards must be the options that sending began with.
  const options = codexOptions();
  const sent = await submitDraft(mode, compose, (canvasId) => options?.toggles.goal && returnGoal(canvasId));
  if (sent && options) keepChoices(sent.canvasId, options);
  if (sent) liveInputStore.setState({ notice: null });
  return sent;
};

/** What stands on the card. */
const commandText = (command: TurnCommand): string => {
  // Commands other than a review show just their type after a slash. A review also names its
  // target: base branch "main" gives "/review base main".
  if (command.type !== "review") return `/${command.type}`;
  const { target } = command;
  switch (target.type) {
    case "uncommittedChanges":
      return "/review uncommitted changes";
    case "baseBranch":
      return `/review base ${target.baseBranch}`;
    case "commit":
      return `/review commit ${target.sha}`;
    case "custom":
      return `/review ${target.instructions}`;
  }
};

export const codexReader = (): CodexReader => ({
  abilities: agentTargetStore.getState().target?.device?.snapshot ?? {},
  model: codexOptions()?.model,
});

/**
 * Gives null, and so no message, while target or options are unknown. The model falls back from
 * the settings to the selected card and then to an empty string. Fast goes out only if it is also
 * offered, so a toggle left on for a model without it has no effect. remoteTarget is set only for
 * a new session with a known device.
 */
const composeMessage = ({ text, attachments }: Draft, command?: TurnCommand): MessageToSend | null => {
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
      command,
      remoteSettings: options.settings,
      mentions: referencesIn(text),
      fast: toggles.fast && options.fastOffered,
      goal: toggles.goal ? goalOf(text) : undefined,
      remoteTarget: newSession && device ? { deviceId: device.id, epoch: device.epoch, directory } : undefined,
    },
    // Choices and references made before there was a canvas get its id here, the first moment at
    // which one exists.
    onCanvasCreated: (canvasId) => {
      carryChoicesTo(canvasId, options.settings);
      carryReferencesTo(canvasId, text);
    },
  };
};
