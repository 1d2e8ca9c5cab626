/*
 * Connects the shared live input to Claude Code: messages sent during a turn go out through
 * api.claudeCode, and can later be appended to the turn or removed. The helpers beside it word the
 * state of a waiting message, tell commands from ordinary text, and label the stop button.
 */
import { pickText } from "#engine/language/language-store.ts";
import type { PendingInput } from "#engine/remote/devices/device-records.ts";
import { parseSlashCommand } from "#ui/agent/slash/slash-parse.ts";
import type { LiveInputEngine } from "../agent/live-input/live-input.ts";
import type { QueuePlace } from "../agent/live-input/live-input-queue.tsx";
import { endNextMessage, nextMessage } from "./claude-choices.ts";
import { contentOf } from "./message-content.ts";

export const claudeLiveInput: LiveInputEngine = {
  send: async ({ id, nodeId, text, mode, attachments }) => {
    // Read before the await, so that endNextMessage receives the message as it stood at sending,
    // even if the choices change meanwhile.
    const message = nextMessage();
    // If this rejects, the line below is not reached and a chosen command stays in force.
    await api.claudeCode.liveInput(nodeId, text, mode, attachments, id);
    // A goal does not go along, and waits for a message of its own.
    if (message.command) endNextMessage(message);
  },
  append: (nodeId, inputId) => api.claudeCode.appendInput(nodeId, inputId),
  remove: (nodeId, inputId) => api.claudeCode.removeInput(nodeId, inputId),
  computerGivesIds: true,
  // Inside the arrow, contentOf is the imported function and not this property, so there is no
  // recursion.
  contentOf: (text) => contentOf(text, nextMessage()),
  // Falsy for ordinary text, which may join the turn; a slash command yields the text of the
  // refusal.
  joinRefusal: (content) =>
    parseSlashCommand(content) &&
    pickText(
      "原生命令请排队为独立轮次，不能并入正在执行的任务。",
      "Queue native commands as a separate turn instead of appending them to a running task.",
    ),
  imagesOnly: () => pickText("执行中追加仅支持文字和图片。", "Live input supports text and images."),
  stopsUnheard: true,
};

/**
 * The cases are ordered: being on its way outranks the mode, and "steer" outranks the status. A
 * "queued" message that is not a steer therefore reads "Queued · next turn" while streaming, but
 * "Paused / check status" once nothing streams.
 */
export const describeWaiting = ({ mode, status }: PendingInput, { isOnItsWay, isStreaming }: QueuePlace): string => {
  if (isOnItsWay) return pickText("正在发送到电脑…", "Sending to the computer…");
  if (mode === "steer") return pickText("已接收，等待并入", "Received, awaiting merge");
  return status === "failed" || !isStreaming
    ? pickText("已暂停／待确认", "Paused / check status")
    : pickText("排队中 · 下一轮", "Queued · next turn");
};

/** A command of the agent's own needs a turn of its own. */
export const isNoCommand = ({ text }: PendingInput): boolean => !text.trimStart().startsWith("/");

/** What a stop leads to, while something waits. */
export const stopLabelOf = (waiting: readonly PendingInput[]): string =>
  waiting.some(({ mode, status }) => mode !== "steer" && status === "queued")
    ? pickText("停止当前轮次并开始下一条排队消息", "Stop current turn and start the next queued message")
    : pickText("停止", "Stop");
