import { pickText } from "#engine/language/language-store.ts";
import type { PendingInput, RemoteCanvas, RemoteDevice } from "#engine/remote/devices/device-records.ts";
import { currentDraftKey } from "#ui/store/account/attachment-drafts.ts";
import { appStore } from "#ui/store/app-store.ts";
import type { Draft } from "../../draft/composer-mode.ts";
import { returnDraft } from "../../draft/returned-drafts.ts";
import { agentTargetStore } from "../target/agent-target.ts";
import { type LiveInput, liveInputStore } from "./live-input-store.ts";

/** The message waits on its computer for the end of a turn. */
export const rememberQueued = ({ id, text }: LiveInput, draft: Draft): void => {
  const { currentCanvasId: canvasId, nodes } = appStore.getState();
  const { device } = agentTargetStore.getState().target ?? {};
  if (!device) return;
  const input = { id, text, draft, canvasId, deviceId: device.id, epoch: device.epoch, cardsBefore: nodes };
  liveInputStore.setState(({ queued }) => ({ queued: [...queued, input] }));
};

/** It was called off, or has joined a turn. */
export const forgetQueued = ({ id, text }: Pick<PendingInput, "id" | "text">): void =>
  liveInputStore.setState(({ queued }) => ({
    queued: queued.filter((input) => input.id !== id && input.text !== text),
  }));

/**
 * A restart of the computer's app may have cost it what waited there. What it does not list any more, and what became no
 * card, goes back into the field.
 */
export const returnLostInputs = ({ id, epoch }: RemoteDevice, { id: canvasId, turns }: RemoteCanvas): void => {
  const { queued } = liveInputStore.getState();
  const affected = queued.filter(
    (input) => input.canvasId === canvasId && input.deviceId === id && input.epoch !== epoch,
  );
  if (affected.length === 0) return;
  const state = appStore.getState();
  const cards = [...turns, ...state.nodes.values()];
  const waiting = turns.flatMap(({ pendingInputs = [] }) => pendingInputs);
  const lost = affected.filter(
    (input) =>
      !waiting.some((other) => other.id === input.id || other.text === input.text) &&
      !cards.some((card) => !input.cardsBefore.has(card.id) && card.userMessage.startsWith(input.text)),
  );
  liveInputStore.setState({ queued: queued.filter((input) => !affected.includes(input)) });
  // Each is put in front of what is there.
  const key = currentDraftKey(state);
  for (const { draft } of lost.toReversed()) returnDraft(key, draft);
  if (lost.length === 0) return;
  const text = pickText(
    "电脑上的 App 已重启，未执行的排队消息已放回输入框。",
    "The app on the computer was restarted. The messages that waited there are back in the field.",
  );
  liveInputStore.setState({ notice: { key, text } });
};
