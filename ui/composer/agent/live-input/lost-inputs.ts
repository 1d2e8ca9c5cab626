import { pickText } from "#engine/language/language-store.ts";
import type { PendingInput, RemoteCanvas, RemoteDevice } from "#engine/remote/devices/device-records.ts";
import { currentDraftKey } from "#ui/store/account/attachment-drafts.ts";
import type { Card } from "#ui/store/app-state.ts";
import { appStore } from "#ui/store/app-store.ts";
import type { Draft } from "../../draft/composer-mode.ts";
import { returnDraft } from "../../draft/returned-drafts.ts";
import { agentTargetStore } from "../target/agent-target.ts";
import { type LiveInput, listLagMs, liveInputStore, type QueuedInput } from "./live-input-store.ts";

/**
 * Notes how things stand as the message leaves: from then on it may become a card at any moment. What it returns is to be
 * called when the message waits on its computer.
 */
export const noteQueued = ({ id, text }: LiveInput, draft: Draft): (() => void) => {
  const state = appStore.getState();
  const { currentCanvasId: canvasId, nodes } = state;
  const key = currentDraftKey(state);
  const { device } = agentTargetStore.getState().target ?? {};
  return () => {
    if (!device) return;
    const about = { id, text, draft, key, canvasId, deviceId: device.id, epoch: device.epoch };
    const input = { ...about, cardsBefore: new Set(nodes.keys()), listedFrom: Date.now() + listLagMs };
    liveInputStore.setState(({ queued }) => ({ queued: [...queued, input] }));
  };
};

/** Whether the computer has it, but has neither listed it yet nor begun with it. */
export const isUnlisted = (input: QueuedInput, waiting: readonly PendingInput[]): boolean =>
  input.listedFrom > 0 &&
  !waiting.some(({ id, text }) => id === input.id || text === input.text) &&
  !hasRun(input, [...appStore.getState().nodes.values()]);

const hasRun = ({ cardsBefore, text }: QueuedInput, cards: readonly Pick<Card, "id" | "userMessage">[]): boolean =>
  cards.some(({ id, userMessage }) => !cardsBefore.has(id) && userMessage.startsWith(text));

/**
 * What a computer no longer lists has become a card, has joined a turn or was called off. If its app was restarted in the
 * meantime, it may also be lost: what became no card then goes back into the field.
 */
export const returnLostInputs = (device: RemoteDevice, { id: canvasId, turns }: RemoteCanvas): void => {
  const { queued } = liveInputStore.getState();
  if (queued.length === 0) return;
  const state = appStore.getState();
  const { epoch } = device;
  const cards = [...turns, ...state.nodes.values()];
  const waiting = turns.flatMap(({ pendingInputs = [] }) => pendingInputs).filter(({ mode }) => mode === "queue");
  // Computers may give ids of their own. Of the same words said twice, each has its own.
  const knownIds = new Set(queued.map(({ id }) => id));
  const unknown = waiting.filter(({ id }) => !knownIds.has(id));
  const takeUnknown = (text: string): PendingInput | undefined => {
    const index = unknown.findIndex((item) => item.text === text);
    return index < 0 ? undefined : unknown.splice(index, 1)[0];
  };
  const lost: QueuedInput[] = [];
  const left = queued.flatMap((input): readonly QueuedInput[] => {
    const { cardsBefore, text, listedFrom } = input;
    if (input.canvasId !== canvasId || input.deviceId !== device.id) return [input];
    const item = waiting.find(({ id }) => id === input.id) ?? takeUnknown(text);
    if (item) {
      const others = new Set([...cardsBefore, ...turns.map(({ id }) => id)]);
      return [{ ...input, id: item.id, epoch, cardsBefore: others, listedFrom: 0 }];
    }
    if (Date.now() < listedFrom) return [input];
    if (input.epoch !== epoch && !hasRun(input, cards)) lost.push(input);
    return [];
  });
  liveInputStore.setState({ queued: left });
  const [first] = lost;
  if (!first) return;
  // Each is put in front of what is there.
  for (const { key, draft } of lost.toReversed()) returnDraft(key, draft);
  const text = pickText(
    "电脑上的 App 已重启，未执行的排队消息已放回输入框。",
    "The app on the computer was restarted. The messages that waited there are back in the field.",
  );
  liveInputStore.setState({ notice: { key: first.key, text } });
};
