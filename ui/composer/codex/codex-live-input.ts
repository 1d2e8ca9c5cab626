/*
 * Connects the shared live-input controls to Codex. codexLiveInput passes each action on to
 * api.codex, while describeWaiting words a single waiting entry and stopLabelOf sums up all of
 * them for the stop button. Both are plain functions, so they take their texts from pickText and
 * not from a hook.
 */
import { pickText } from "#engine/language/language-store.ts";
import type { PendingInput } from "#engine/remote/devices/device-records.ts";
import type { LiveInputEngine } from "../agent/live-input/live-input.ts";
import type { QueuePlace } from "../agent/live-input/live-input-queue.tsx";
import { referencesIn } from "../agent/references/reference-store.ts";

export const codexLiveInput: LiveInputEngine = {
  // References are not passed in by the caller; they are found again in the text that is being
  // sent.
  send: ({ nodeId, text, mode, id, attachments }) =>
    api.codex.liveInput(nodeId, text, mode, referencesIn(text), id, attachments),
  append: (nodeId, inputId) => api.codex.appendInput(nodeId, inputId),
  remove: (nodeId, inputId) => api.codex.removeInput(nodeId, inputId),
  listsBegunInputs: true,
  imagesOnly: () => pickText("执行中追加仅支持文字、路径和图片。", "Live input supports text, paths and images."),
};

export const describeWaiting = ({ mode, status }: PendingInput, { isOnItsWay, isStreaming }: QueuePlace): string => {
  const joins = mode === "steer";
  if (isOnItsWay) {
    return joins
      ? pickText("正在发送追加请求到电脑…", "Sending append request to computer…")
      : pickText("正在发送排队请求到电脑…", "Sending queue request to computer…");
  }
  // Stands before the streaming check, so a failed entry reads as failed whether or not the turn
  // still runs.
  if (status === "failed") return pickText("提交异常／待确认", "Submission error / unconfirmed");
  if (!isStreaming) return pickText("已暂停／待确认", "Paused / check status");
  return joins
    ? pickText("电脑已收到，正在追加到当前轮…", "Received by computer, appending to current turn…")
    : pickText("电脑已收到，等待下一轮", "Received by computer, waiting for next turn");
};

/** What a stop leads to, while something waits. */
export const stopLabelOf = (waiting: readonly PendingInput[]): string => {
  // Appends outrank the queue wherever they stand in the list: a queued message followed by a
  // "steer" entry that is "sending" gives the append label. A lone "steer" entry that has failed
  // matches neither test and gives the plain stop label.
  if (waiting.some(({ mode, status }) => mode === "steer" && (status === "accepted" || status === "sending"))) {
    return pickText(
      "停止当前执行，优先继续待处理的追加消息",
      "Stop current execution and continue pending appends first",
    );
  }
  if (waiting.some(({ mode, status }) => mode !== "steer" && status === "queued")) {
    return pickText("停止当前轮次并开始下一条排队消息", "Stop current turn and start the next queued message");
  }
  return pickText("停止远程执行", "Stop remote execution");
};
