import { isPassing } from "#engine/backend/http/unanswered.ts";
import { isConnectionFailure } from "#engine/shared/connection-failure.ts";
import { isPlainObject } from "#engine/shared/plain-data.ts";
import type { RemoteAction, RemoteCommand } from "../commands/envelope.ts";

/** What an `AccountChangedError` says when a computer was asked for something. */
export const accountChanged = "账号已退出或切换 / Account changed";

/** The relay did not answer. What it was asked for may have happened all the same. */
export class RemoteAgentConnectionError extends Error {
  override readonly name = "RemoteAgentConnectionError";
  readonly operation: string;

  constructor(operation: string, cause: unknown) {
    const isDelivery = operation === "remote_agent_enqueue" || operation.startsWith("remote_agent_claim");
    super(
      isDelivery
        ? "远程指令传输未确认，请稍后重试原操作 / Remote delivery unconfirmed; retry the original operation"
        : "远程服务暂时未响应，状态尚未刷新 / Remote service temporarily unavailable; status not refreshed",
      { cause },
    );
    this.operation = operation;
  }
}

/** The relay does not take this command, whenever it is sent: it is in no queue and will not run. */
export class RemoteCommandRefusedError extends Error {
  override readonly name = "RemoteCommandRefusedError";
}

export const relayRefusal = (message: string): Error => new Error(`Remote Agent: ${message}`);

/** What it means that the relay refused to put a command into the queue. */
export const enqueueRefusal = ({ action, attachments = [] }: RemoteCommand, message: string): Error => {
  if (message === "Invalid command") {
    return new RemoteCommandRefusedError(newerActions[action] ?? relayRefusal(message).message);
  }
  if (message === "Invalid image") {
    const hasFile = attachments.some(({ kind }) => kind === "file");
    return new RemoteCommandRefusedError(hasFile ? filesRefused : relayRefusal(message).message);
  }
  return relayRefusal(message);
};

/** Actions that an older backend does not know. */
const newerActions: Partial<Readonly<Record<RemoteAction, string>>> = {
  settings: "云端尚未支持独立更新会话设置，请更新云端服务后重试 / Update the cloud service to change session settings",
  "resume-queue":
    "云端尚未支持继续发送暂停的消息，请更新云端服务后重试 / Update the cloud service to resume paused messages",
  "append-input":
    "云端尚未支持排队转 Append，请更新云端服务后重试 / Update the cloud service to append queued messages",
  "remove-input": "云端尚未支持取消排队消息，请更新云端服务后重试 / Update the cloud service to cancel queued messages",
};

const filesRefused =
  "云端拒绝接收文件，可能尚未启用文件上传支持，请检查云端更新后重试 / Cloud rejected file attachments; check the file-upload service update (Remote Agent: Invalid image)";

/** Whether the same upload may go through when it is tried again. */
export const isRetryableUpload = (error: unknown): boolean => {
  const status = isPlainObject(error) ? storageStatus(error) : 0;
  return status >= 400 ? status === 500 || isPassing(status) : isConnectionFailure(error);
};

/** The storage gives its own status as text, sometimes as a word; the answer's is then all there is. */
export const storageStatus = ({
  statusCode,
  status,
}: {
  readonly statusCode?: unknown;
  readonly status?: unknown;
}): number => Number(statusCode) || Number(status) || 0;
