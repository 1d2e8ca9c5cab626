import { pickText } from "#engine/language/language-store.ts";
import { type EffortChoice, isReasoningOn } from "#engine/models/effort/effort-levels.ts";
import { resolveEffortChoice, resolveEffortProfile } from "#engine/models/effort/effort-profile.ts";
import { activateCodebases } from "../account/codebases.ts";
import { saveSettings } from "../account/settings-actions.ts";
import type { AppState, Card } from "../app-state.ts";
import { appStore, setBanner } from "../app-store.ts";
import { beginCanvas } from "../canvases/begin-canvas.ts";
import {
  refreshCanvases,
  setCanvasResponseMedia,
  setCanvasThinking,
  setCanvasWebSearch,
} from "../canvases/canvas-list.ts";
import { beginPendingSend } from "../canvases/open-canvas.ts";
import { markNodeRead } from "../canvases/read-state.ts";
import { selectionAfterSend } from "../card-choice.ts";
import { hiddenByPendingDeletes } from "../cards/staged-subtrees.ts";
import { cleanErrorMessage } from "../error-text.ts";
import { withEntry } from "../immutable-updates.ts";
import { type StoreSession, storeSession } from "../store-session.ts";
import { canvasTitleFromMessage } from "./canvas-title.ts";
import { deliverMessage } from "./deliver-message.ts";
import type { MessageRequest, SendArguments, SendResult } from "./send-types.ts";
import { sentCard } from "./sent-card.ts";

/**
 * The one way by which a message leaves the interface. Null when nothing was sent; the banner then says why. A message to a
 * computer counts as sent while it is on its way: its card tells the rest.
 */
export const send = async (message: SendArguments): Promise<SendResult | null> => {
  const session = storeSession();
  const state = appStore.getState();
  const {
    target: wanted,
    onCanvasCreated,
    onReturned,
    canvasWebSearch,
    canvasResponseMedia,
    codebases = [],
    ...content
  } = message;
  const target = wanted ?? { canvasId: state.currentCanvasId, parentId: state.selectedNodeId };
  if (target.canvasId !== state.currentCanvasId) return null;
  const { execution } = message;
  const reasoningEffort = execution ? undefined : effortFor(message, state);
  const thinkingEnabled = execution !== undefined || (reasoningEffort !== undefined && isReasoningOn(reasoningEffort));
  const request = { ...content, reasoningEffort, thinkingEnabled, codebaseIds: codebases.map(({ id }) => id) };
  let createdId: string | null = null;
  try {
    if (execution) checkAgentCanWork(state);
    checkParent(state, target.parentId);
    if (target.canvasId === null) createdId = await beginCanvasOf(message, thinkingEnabled, session);
    const canvasId = target.canvasId ?? createdId;
    if (session.ended || canvasId === null) return null;
    const sent = await deliver({ ...request, canvasId, parentId: target.parentId }, onReturned, session);
    if (sent) activateCodebases(canvasId, codebases);
    return sent;
  } catch (error) {
    if (!session.ended) setBanner((createdId ? firstMessageFailed() : "") + cleanErrorMessage(error));
    return null;
  }
};

/** Whether the user wants agents to be left alone while one of them, or a model, works on the open canvas. */
export const isLiveInputBlocked = ({ settings, currentCanvasId, nodes }: AppState): boolean =>
  settings?.agentLiveInputEnabled === false &&
  currentCanvasId !== null &&
  [...nodes.values()].some(({ status }) => status === "streaming");

const checkAgentCanWork = (state: AppState): void => {
  if (navigator.onLine === false) {
    throw new Error(pickText("当前设备离线，无法发送。", "This device is offline. Cannot send."));
  }
  if (isLiveInputBlocked(state)) {
    throw new Error(
      pickText(
        "已关闭工作期间发送，请等待当前画布的任务完成。",
        "Sending while working is off. Wait for this canvas to finish.",
      ),
    );
  }
};

const firstMessageFailed = (): string =>
  pickText(
    "首条消息未发送，画布已创建。请在此画布重试。 ",
    "First message was not sent. The canvas was created; retry in this canvas. ",
  );

/** Worked out anew for each message: the model, its levels or the mode may have changed since the choice was made. */
const effortFor = (
  { providerId, model, reasoningEffort }: SendArguments,
  { providers, settings }: AppState,
): EffortChoice | undefined => {
  const listed = providers.find(({ id }) => id === providerId);
  const provider = listed && { ...listed, models: [...listed.models, model] };
  const profile = resolveEffortProfile(provider, model, settings?.customReasoningEffortsByModel);
  return resolveEffortChoice(profile, settings?.chatAdvancedMode === true, reasoningEffort);
};

/** Only the first card of a canvas may answer none. */
const checkParent = ({ nodes, currentCanvasId, pendingNodeDeletes }: AppState, parentId: string | null): void => {
  const hidden = hiddenByPendingDeletes(nodes, currentCanvasId, pendingNodeDeletes);
  if (parentId === null && nodes.size > hidden.size) {
    throw new Error(
      pickText(
        "请先在画布上选择一个方框,作为这次对话的分支起点",
        "Select a card on the canvas to use as the branch point",
      ),
    );
  }
  if (parentId !== null && (!nodes.has(parentId) || hidden.has(parentId))) {
    throw new Error(
      pickText(
        "原卡片已不可用，请重新选择发送目标。",
        "The original card is no longer available. Select a send target again.",
      ),
    );
  }
  const delivery = parentId === null ? undefined : nodes.get(parentId)?.delivery;
  if (delivery && delivery.state !== "sent") {
    throw new Error(
      pickText("请等待发送确认，或选择其他卡片。", "Wait for delivery confirmation or select another card."),
    );
  }
};

/** Creates the canvas of a first message, with the switches that were set for it. */
const beginCanvasOf = async (
  { content, attachments, codebases, canvasWebSearch, canvasResponseMedia, execution, onCanvasCreated }: SendArguments,
  thinkingEnabled: boolean,
  session: StoreSession,
): Promise<string | null> => {
  const canvas = await beginCanvas(canvasTitleFromMessage(content, attachments, codebases), onCanvasCreated);
  if (!canvas) return null;
  await Promise.all([
    canvasWebSearch === !canvas.webSearch && setCanvasWebSearch(canvas.id, canvasWebSearch),
    canvasResponseMedia === !canvas.responseMediaEnabled && setCanvasResponseMedia(canvas.id, canvasResponseMedia),
    !execution && thinkingEnabled !== canvas.thinkingEnabled && setCanvasThinking(canvas.id, thinkingEnabled),
  ]);
  // The message need not wait for the list, which shows the canvas already.
  if (!session.ended) refreshCanvases().catch(() => undefined);
  return canvas.id;
};

const deliver = async (
  request: MessageRequest,
  onReturned: SendArguments["onReturned"],
  session: StoreSession,
): Promise<SendResult | null> => {
  const { canvasId, parentId } = request;
  if (request.execution) return { canvasId, nodeId: deliverMessage(request, onReturned, session), parentId };
  const pending = beginPendingSend(request, session);
  try {
    const { nodeId } = await api.node.send(request);
    if (session.ended) return null;
    pending.answered();
    session.canvasLoadRequests.outdate(canvasId);
    markNodeRead(parentId);
    session.earlyStreamEvents.begin(nodeId);
    showSentCard(sentCard(nodeId, request), session);
    rememberModel(request);
    return { canvasId, nodeId, parentId };
  } finally {
    pending.end();
  }
};

/**
 * Its first words, and even its end, may have come before the engine's answer. So may a load that brought the card, or
 * one that took away the card above it.
 */
const showSentCard = (card: Card, { earlyStreamEvents }: StoreSession): void => {
  const { currentCanvasId, nodes, selectedNodeId: currentSelectedNodeId } = appStore.getState();
  if (currentCanvasId !== card.canvasId) return;
  if (card.parentId !== null && !nodes.has(card.parentId)) return;
  const selectedNodeId = selectionAfterSend({ parentId: card.parentId, sentNodeId: card.id, currentSelectedNodeId });
  appStore.setState({
    nodes: nodes.has(card.id) ? nodes : withEntry(nodes, card.id, earlyStreamEvents.catchUp(card)),
    selectedNodeId,
    ...(selectedNodeId === card.id && {
      canvasFocusRequest: { canvasId: card.canvasId, nodeId: card.id, gently: true },
    }),
    banner: null,
  });
};

/** For the next message, on every device. This one is on its way, and neither waits for that nor fails with it. */
const rememberModel = ({ providerId, model }: MessageRequest): void => {
  const choice = { defaultProviderId: providerId, defaultModel: model, lastModelSelection: { providerId, model } };
  saveSettings(choice).catch(() => undefined);
};
