import { remoteFailures } from "#engine/language/failures/remote-failures.ts";
import { failureText } from "#engine/shared/failures.ts";
import type { AgentEngine, RemoteAction, RemoteCommand } from "../../commands/envelope.ts";
import type { DeviceSnapshot } from "../../devices/device-records.ts";

/** What an action adds to a command. Whom it goes to, and which card it is about, is filled in last. */
export type CommandFields = Omit<
  Partial<RemoteCommand>,
  "id" | "deviceId" | "epoch" | "canvasId" | "nodeId" | "action" | "engine" | "attachments"
>;

/** A command as far as it decides what its computer must be able to do. */
export interface AskedCommand {
  readonly action: RemoteAction;
  readonly engine: AgentEngine;
  readonly fields: CommandFields;
  /** "image", or anything else for a plain file. */
  readonly attachmentKinds: readonly string[];
}

export interface AskedComputer {
  readonly snapshot: DeviceSnapshot;
  /** The agent that the command is for can work. */
  readonly isReady: boolean;
}

/** Refuses a command that the computer's app is too old for, or whose agent is not connected. */
export const requireAbilities = (command: AskedCommand, computer: AskedComputer): void => {
  const rules = command.action === "start" ? startRules : command.action === "send" ? messageRules : cardRules;
  const missing = rules.find(({ isNeeded, isThere }) => isNeeded(command) && !isThere(computer));
  if (missing) throw new Error(missing.text);
};

interface AbilityRule {
  readonly text: string;
  readonly isNeeded: (command: AskedCommand) => boolean;
  readonly isThere: (computer: AskedComputer) => boolean | undefined;
}

const isAction =
  (...actions: readonly RemoteAction[]): AbilityRule["isNeeded"] =>
  ({ action }) =>
    actions.includes(action);

const turnCommands: AbilityRule = {
  text: failureText(remoteFailures.turnCommandsMissing),
  isNeeded: ({ fields }) => fields.turnCommand !== undefined,
  isThere: ({ snapshot }) => snapshot.turnCommands,
};

const codexMentions: AbilityRule = {
  text: failureText(remoteFailures.referencesMissing),
  isNeeded: ({ fields }) => Boolean(fields.codexMentions?.length),
  isThere: ({ snapshot }) => snapshot.codexMentions,
};

const olderPermissionModes: readonly unknown[] = [undefined, "default", "acceptEdits", "plan"];

const claudeTools: AbilityRule = {
  text: failureText(remoteFailures.claudeToolsMissing),
  isNeeded: ({ engine, fields, attachmentKinds }) =>
    engine === "claude-code" &&
    (attachmentKinds.length > 0 ||
      Boolean(fields.claudeMentions?.length || fields.fast || fields.goal || fields.claudeResumeSessionId) ||
      !olderPermissionModes.includes(fields.claudePermissionMode)),
  isThere: ({ snapshot }) => snapshot.claudeCode?.tools,
};

const claudeEffort: AbilityRule = {
  text: failureText(remoteFailures.claudeEffortMissing),
  isNeeded: ({ engine, fields }) => engine === "claude-code" && Boolean(fields.settings?.effort),
  isThere: ({ snapshot }) => snapshot.claudeCode?.effort,
};

const fileUpload: AbilityRule = {
  text: "请先更新执行电脑的 App 以支持文件上传 / Update the computer app to upload files",
  isNeeded: ({ attachmentKinds }) => attachmentKinds.some((kind) => kind !== "image"),
  isThere: ({ snapshot }) => snapshot.fileUpload,
};

const imageUpload: AbilityRule = {
  text: "请先更新执行电脑的 App 以支持图片 / Update the computer app to send images",
  isNeeded: ({ attachmentKinds }) => attachmentKinds.includes("image"),
  isThere: ({ snapshot }) => snapshot.imageUpload,
};

// Of each list, the first ability that is missing is told.

const startRules: readonly AbilityRule[] = [
  turnCommands,
  codexMentions,
  claudeTools,
  claudeEffort,
  fileUpload,
  imageUpload,
];

const cardRules: readonly AbilityRule[] = [
  codexMentions,
  {
    text: "请更新执行电脑的 App 以使用远程旁聊 / Update the computer app to use remote side chat",
    isNeeded: isAction("side-chat"),
    isThere: ({ snapshot }) => snapshot.sideChat,
  },
  {
    text: "请先在执行电脑检查 Agent 连接 / Check the agent connection on the computer",
    isNeeded: ({ action, fields }) =>
      !["cancel", "answer", "transfer", "remove-input"].includes(action) &&
      !["get", "close"].includes(fields.sideChat?.operation ?? ""),
    isThere: ({ isReady }) => isReady,
  },
  claudeTools,
  {
    text: "请先更新执行电脑的 App 以继续发送暂停的消息 / Update the computer app to resume paused messages",
    isNeeded: isAction("resume-queue"),
    isThere: ({ snapshot }) => snapshot.claudeCode?.resumeQueue,
  },
  {
    text: "请先更新执行电脑的 App 以支持排队和追加消息 / Update the computer app to queue or append messages",
    isNeeded: ({ action, engine }) => engine === "claude-code" && ["steer", "queue", "remove-input"].includes(action),
    isThere: ({ snapshot }) => snapshot.claudeCode?.liveInput,
  },
  claudeEffort,
  {
    text: "请更新执行电脑以提交回答附件 / Update the computer to answer with attachments",
    isNeeded: ({ action, attachmentKinds }) => action === "answer" && attachmentKinds.length > 0,
    isThere: ({ snapshot }) => snapshot.questionAttachments,
  },
  {
    text: "请更新执行电脑以排队或追加图片 / Update the computer to queue or append images",
    isNeeded: ({ action, attachmentKinds }) => ["queue", "steer"].includes(action) && attachmentKinds.length > 0,
    isThere: ({ snapshot }) => snapshot.liveInputImages,
  },
  fileUpload,
  imageUpload,
  {
    text: "请更新执行电脑的 App 以支持排队转 Append / Update the computer app to append queued messages",
    isNeeded: isAction("append-input"),
    isThere: ({ snapshot }) => snapshot.appendQueuedInput,
  },
  {
    text: "请先更新执行电脑的 App 以支持取消排队消息 / Update the computer app to cancel queued messages",
    isNeeded: isAction("remove-input"),
    isThere: ({ snapshot }) => snapshot.removeQueuedInput,
  },
  {
    text: "请先更新执行电脑的 App / Update the app on the owning computer first",
    isNeeded: isAction("transfer"),
    isThere: ({ snapshot }) => snapshot.fileTransfer,
  },
];

const messageRules: readonly AbilityRule[] = [fileUpload, imageUpload, turnCommands, ...cardRules];
