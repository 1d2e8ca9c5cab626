import type { UnfinishedSend } from "#engine/host/api/data/node-api.ts";
import { remoteFailures } from "#engine/language/failures/remote-failures.ts";
import { pickText } from "#engine/language/language-store.ts";
import { UnconfirmedError } from "#engine/remote/commands/unconfirmed-error.ts";
import type { LiveInputOptions } from "#engine/remote/controller/agent-message.ts";
import type { PendingInput } from "#engine/remote/devices/device-records.ts";
import { wait } from "#engine/shared/async.ts";
import { AccountChangedError } from "#engine/shared/errors.ts";
import { createError } from "#engine/shared/failures.ts";
import { newId } from "#engine/shared/identifiers.ts";
import { pressAgainMs } from "#ui/shared/gestures/use-meant-press.ts";
import { currentDraftKey, removePendingAttachment } from "#ui/store/account/attachment-drafts.ts";
import { activityInboxStore } from "#ui/store/activity/activity-inbox-store.ts";
import type { AppState } from "#ui/store/app-state.ts";
import { appStore } from "#ui/store/app-store.ts";
import { cleanErrorMessage } from "#ui/store/error-text.ts";
import { withId, withoutId } from "#ui/store/immutable-updates.ts";
import { storeSession } from "#ui/store/store-session.ts";
import { isSelectedStreaming, selectedCard } from "../../draft/canvas-facts.ts";
import { type Draft, hasContent } from "../../draft/composer-mode.ts";
import { draftStore } from "../../draft/draft-store.ts";
import { draftAt, draftText, setDraftText } from "../../draft/drafts.ts";
import { returnDraft } from "../../draft/returned-drafts.ts";
import { lengthRefusal } from "../length-refusal.ts";
import { type AgentTarget, agentTargetStore } from "../target/agent-target.ts";
import {
  type LiveInput,
  type LiveInputNotice,
  type LiveInputOnItsWay,
  type LiveInputState,
  listLagMs,
  liveInputStore,
} from "./live-input-store.ts";
import { noteQueued } from "./lost-inputs.ts";

/** How an agent takes what is said to its running turn. */
export interface LiveInputEngine {
  /**
   * Resolves when the computer has it. Fails with an `UnconfirmedError` when it may run without anybody knowing, and
   * otherwise only when it is sure that it will not.
   */
  readonly send: (input: LiveInput) => Promise<void>;
  /** Lets a waiting message join the turn. Resolves with "queued" when it has to wait all the same. */
  readonly append: (nodeId: string, inputId: string) => Promise<unknown>;
  readonly remove: (nodeId: string, inputId: string) => Promise<void>;
  /** The computer gives each message its id. Until it has told that, the message cannot be changed, and no other can follow. */
  readonly computerGivesIds?: boolean;
  /** Of the messages for the next turn, the computer also lists those that it has begun with. They are none of the queue. */
  readonly listsBegunInputs?: boolean;
  /** What goes out for a text that was written, if not the text itself. */
  readonly contentOf?: (text: string) => string;
  /** Why a message with this content cannot join the turn. It can still wait for the end. */
  readonly joinRefusal?: (content: string) => string | null;
  /** Said when other files than images are to go along. */
  readonly imagesOnly: () => string;
  /** While its turn cannot be spoken to, it can be stopped whatever is written. Without this, the text comes first. */
  readonly stopsUnheard?: boolean;
}

/** Whether the selected card's turn can be spoken to: it runs, its computer can be reached, and the user has not ruled it out. */
export const isLiveInputAllowed = (state: AppState, target: AgentTarget | null): boolean =>
  state.settings?.agentLiveInputEnabled !== false &&
  isSelectedStreaming(state) &&
  selectedCard(state)?.delivery?.state !== "sending" &&
  target?.state === "ready" &&
  (target.engine === "codex" || target.device?.snapshot.claudeCode?.liveInput === true);

/** Says the draft to the running turn: to join it, or to wait for its end. */
export const sendLiveInput = async (engine: LiveInputEngine, mode: PendingInput["mode"]): Promise<void> => {
  const state = appStore.getState();
  const nodeId = selectedCard(state)?.id;
  const key = currentDraftKey(state);
  const draft = draftAt(key);
  if (!nodeId || !isLiveInputAllowed(state, agentTargetStore.getState().target) || !hasContent(draft)) return;
  if (mustWait(engine, nodeId, mode, liveInputStore.getState()) || draftStore.getState().preparing > 0) return;
  const message = { ...draft, text: engine.contentOf?.(draft.text) ?? draft.text };
  const refusal = refusalOf(message, mode, engine);
  if (refusal) return liveInputStore.setState({ notice: { key, text: refusal } });

  const input = withKnownId({ ...message, nodeId, mode, id: newId() });
  const remember = noteQueued(input, draft);
  setDraftText(key, "");
  for (const { id } of draft.attachments) removePendingAttachment(id);
  liveInputStore.setState({ notice: null });
  const sent = { ...input, key, answer: engine.send(input), idsBefore: new Set(waitingIds()) };
  await follow(sent, { onTaken: () => mode === "queue" && remember(), giveBack: () => returnDraft(key, draft) });
};

/** Goes on with what was on its way when the app ended, or when another account came on screen. */
export const resumeLiveInput = async (
  request: UnfinishedSend["request"],
  { mode, clientInputId, messageId }: LiveInputOptions,
  key: string,
  giveBack: () => void,
): Promise<void> => {
  const { parentId, content: text, attachments = [], deliveryId } = request;
  const session = storeSession();
  const answer = api.node.send(request).then(({ cancelled }) => {
    if (cancelled) throw createError(remoteFailures.deliveryCancelled);
  });
  const input = { id: clientInputId ?? messageId ?? deliveryId, nodeId: parentId ?? "", mode, text, attachments };
  await follow({ ...input, key, answer, idsBefore: new Set() }, { onTaken: () => undefined, giveBack });
  const failure = await answer.catch((error: unknown) => error);
  // Once its account is signed in again, it goes on.
  if (failure instanceof AccountChangedError) return;
  // The app may end again before anybody has sent what came back.
  await untilEmpty(key);
  if (!session.ended) await api.node.dismiss(deliveryId);
};

/** Waits until nothing is written there. */
const untilEmpty = (key: string): Promise<void> =>
  new Promise((done) => {
    const check = (): void => {
      if (draftText(key) !== "") return;
      unsubscribe();
      done();
    };
    const unsubscribe = draftStore.subscribe(check);
    check();
  });

interface LiveInputEnds {
  readonly onTaken: () => unknown;
  /** It is sure that it will not run. */
  readonly giveBack: () => void;
}

const follow = async (sent: LiveInputOnItsWay, { onTaken, giveBack }: LiveInputEnds): Promise<void> => {
  const { id: sentId, key, text } = sent;
  const session = storeSession();
  liveInputStore.setState(({ onTheirWay }) => ({ onTheirWay: [...onTheirWay, sent] }));
  try {
    await untilListed(sentId, sent.answer);
    if (session.ended) return;
    onTaken();
    liveInputStore.setState({ failed: null });
  } catch (error) {
    if (session.ended) return;
    const reason = cleanErrorMessage(error);
    if (error instanceof UnconfirmedError || error instanceof AccountChangedError) {
      return tell({ key, text: reason, said: text });
    }
    giveBack();
    liveInputStore.setState({ failed: sent });
    tell({ key, text: `${notSent}: ${reason}` });
  } finally {
    liveInputStore.setState(({ onTheirWay }) => ({ onTheirWay: onTheirWay.filter(({ id }) => id !== sentId) }));
  }
};

const notSent = "未发出，已放回输入框 / Not sent; back in the field";

/** Words that can be read nowhere else stay where they are. */
const tell = (notice: LiveInputNotice): void =>
  liveInputStore.setState(({ notice: shown }) => ({
    notice: shown?.said ? { ...shown, said: [shown.said, notice.said].filter(Boolean).join("\n") } : notice,
  }));

const waitingIds = (): readonly string[] => agentTargetStore.getState().target?.waiting.map(({ id }) => id) ?? [];

const withKnownId = (input: LiveInput): LiveInput => {
  const { failed } = liveInputStore.getState();
  return failed && isSameInput(failed, input) ? failed : input;
};

/** The computer may list a message before its answer comes, or without one. */
const untilListed = async (inputId: string, answer: Promise<void>): Promise<void> => {
  let unsubscribe = (): void => undefined;
  const listing = new Promise<void>((done) => {
    unsubscribe = agentTargetStore.subscribe(({ target }) => {
      if (target?.waiting.some(({ id }) => id === inputId)) done();
    });
  });
  await Promise.race([answer, listing]).finally(unsubscribe);
};

/** Whether an earlier message must get to the card's computer before the next: one of the same mode, or any. */
export const mustWait = (
  { computerGivesIds }: LiveInputEngine,
  nodeId: string | null,
  mode: PendingInput["mode"],
  { onTheirWay }: Pick<LiveInputState, "onTheirWay">,
): boolean => onTheirWay.some((input) => input.nodeId === nodeId && (computerGivesIds || input.mode === mode));

/** Whether the card's computer tells of the message, be it under another id. */
export const isListed = (
  { id, mode, text, idsBefore }: LiveInputOnItsWay,
  waiting: readonly PendingInput[],
  { computerGivesIds }: LiveInputEngine,
): boolean =>
  waiting.some(
    (item) =>
      item.id === id || (computerGivesIds && item.mode === mode && item.text === text && !idsBefore.has(item.id)),
  );

const refusalOf = (
  { text, attachments }: Draft,
  mode: PendingInput["mode"],
  { joinRefusal, imagesOnly }: LiveInputEngine,
): string | null => {
  const refusal = mode === "steer" && joinRefusal?.(text);
  if (refusal) return refusal;
  if (attachments.some(({ kind }) => kind !== "image")) return imagesOnly();
  return lengthRefusal(text);
};

const isSameInput = (one: LiveInput, other: LiveInput): boolean =>
  one.nodeId === other.nodeId &&
  one.mode === other.mode &&
  one.text === other.text &&
  one.attachments.length === other.attachments.length &&
  one.attachments.every(({ id }, index) => id === other.attachments[index]?.id);

/** Lets a waiting message join the running turn. */
export const appendQueuedInput = (engine: LiveInputEngine, nodeId: string, inputId: string): Promise<void> =>
  changeQueuedInput({ id: inputId, with: "append" }, async () => {
    if ((await engine.append(nodeId, inputId)) !== "queued") {
      // The agent may hear it before its computer has ever listed it.
      liveInputStore.setState(({ queued }) => ({
        queued: queued.map((input) => (input.id === inputId ? { ...input, listedFrom: 0 } : input)),
      }));
      return null;
    }
    return pickText(
      "当前轮次正在准备或处理另一条追加；这条消息仍在队列中，等待下一轮。",
      "The current turn is starting or processing another append. This message remains queued for the next turn.",
    );
  });

export const removeQueuedInput = (engine: LiveInputEngine, nodeId: string, inputId: string): Promise<void> => {
  const session = storeSession();
  const key = currentDraftKey(appStore.getState());
  return changeQueuedInput({ id: inputId, with: "cancel" }, async (item) => {
    await engine.remove(nodeId, inputId);
    if (session.ended) return null;
    liveInputStore.setState(({ removedIds, queued }) => ({
      removedIds: withId(removedIds, inputId),
      queued: queued.filter(({ id }) => id !== inputId),
    }));
    setTimeout(() => {
      liveInputStore.setState(({ removedIds }) => ({ removedIds: withoutId(removedIds, inputId) }));
    }, listLagMs);
    // The questions cannot be answered a second time.
    if (item && isLateAnswer(item)) returnDraft(key, { text: item.text, attachments: [] });
    // The next one has come to stand in its place. As long as a press there may still be meant for this one, all are busy.
    await wait(pressAgainMs);
    return null;
  });
};

/** Whether all that was said to some questions of this canvas waits there as a message. */
const isLateAnswer = ({ text }: PendingInput): boolean => {
  const { currentCanvasId } = appStore.getState();
  return activityInboxStore.getState().items.some(({ canvasId, questionActivity }) => {
    const answers = questionActivity?.questions.flatMap(({ answer }) => answer?.split("\n") ?? []) ?? [];
    return canvasId === currentCanvasId && answers.length > 0 && answers.every((answer) => text.includes(answer));
  });
};

/** Before a message that is still on its way can be changed, its computer must have it. */
const changeQueuedInput = async (
  busy: NonNullable<LiveInputState["busy"]>,
  change: (item: PendingInput | undefined) => Promise<string | null>,
): Promise<void> => {
  const session = storeSession();
  const key = currentDraftKey(appStore.getState());
  liveInputStore.setState({ busy, notice: null });
  let notice: string | null;
  try {
    await liveInputStore.getState().onTheirWay.find(({ id }) => id === busy.id)?.answer;
    const item = agentTargetStore.getState().target?.waiting.find(({ id }) => id === busy.id);
    notice = await change(item);
  } catch (error) {
    notice = cleanErrorMessage(error);
  }
  if (!session.ended)
    liveInputStore.setState({ busy: null, ...(notice !== null && { notice: { key, text: notice } }) });
};
