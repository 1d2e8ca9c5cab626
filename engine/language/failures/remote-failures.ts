import type { FailureTable } from "#engine/shared/failures.ts";

/** Agents on other computers. A text with both languages in it, "中文 / English", needs no row. */
export const remoteFailures = {
  signIn: ["Sign in to your Mossferry account to use remote Agent control", "请登录 Mossferry 账号以使用远程 Agent"],
  noComputer: ["Select a computer", "请选择电脑"],
  noDirectory: ["Select the working directory on the computer", "请在电脑上选择工作目录"],
  computerUnavailable: ["Selected computer is offline or the agent is unavailable", "所选电脑离线或 Agent 不可用"],
  noCard: ["Computer did not return a new card", "电脑未返回新卡片"],
  otherEngine: ["Select the original conversation engine", "请选择此会话原来的 Agent"],
  tooManySideChats: ["Close unused side chats first", "请先关闭不用的旁聊"],
  noSideChat: ["Remote computer returned no side chat", "电脑未返回旁聊"],
  deliveryCancelled: ["Delivery cancelled", "发送已取消"],
  reviewTargetInvalid: ["Unsupported review target", "不支持此审查对象"],
  commandTakesNothing: ["{command} does not accept arguments", "{command} 不接受参数"],
  commandActionUnknown: ["Unsupported command action", "命令不支持此操作"],
  scopeInvalid: ["Invalid settings scope", "作用域无效"],
  noScope: ["Enter a scope after --scope", "请在 --scope 后填写作用域"],
  pluginOptionUnknown: ["Unsupported plugin option: {option}", "不支持插件选项 {option}"],
  severalPluginNames: [
    "Enter one plugin or marketplace name; quote names containing spaces",
    "请只填写一个插件或市场的名称，含空格的名称需加引号",
  ],
  quoteOpen: ["Unclosed quote or escape in command arguments", "命令参数中的引号或转义符不完整"],
  commandTooLarge: ["Remote command is too large", "发送到电脑的内容过长"],

  turnCommandsMissing: [
    "Update the execution computer to support review and compact",
    "请更新执行电脑的 App 以使用审查和压缩",
  ],
  referencesMissing: ["Update the computer app to use remote references", "请更新执行电脑的 App 以使用引用"],
  claudeToolsMissing: [
    "Update the computer app to use Claude tools and modes",
    "请更新执行电脑的 App 以使用 Claude 的工具和模式",
  ],
  claudeEffortMissing: [
    "Update the computer app to select Claude Code effort",
    "请更新执行电脑的 App 以选择 Claude Code 的 effort",
  ],

  connectionOverdue: ["Connection timed out; check {agent} on the computer", "连接超时，请在电脑上检查 {agent}"],
  connectionUnlisted: [
    "Connection request unavailable; check the signed-in account",
    "连接请求已失效，请检查登录的账号",
  ],
  codexNotConnected: ["Could not connect Codex", "无法连接 Codex"],
  claudeNotConnected: ["Could not connect Claude Code", "无法连接 Claude Code"],
  commandUnlisted: ["Command is no longer available", "命令已失效"],
  noCommandResult: ["Command did not return a result", "命令未返回结果"],
  noSessionAnswer: ["Session browser returned no result", "电脑未返回会话信息"],
  noSessionList: ["Session list unavailable", "无法读取会话列表"],
  noSessionMessages: ["Session history unavailable", "无法读取会话记录"],
  sessionNotImported: ["Session import failed", "会话导入失败"],

  noFile: ["Remote computer returned no file", "电脑未返回文件"],
  fileUnavailable: ["File download unavailable", "文件无法下载"],
  fileInvalid: ["Invalid remote file", "电脑上的文件无效"],
  noMarkdown: ["Select a Markdown file", "请选择 Markdown 文件"],
  markdownTooLarge: ["Markdown preview limit is 2 MB", "Markdown 预览上限为 2 MB"],
  fileSizeInvalid: ["Invalid file size", "文件大小无效"],
  fileSizeDiffers: ["File size mismatch", "文件大小不一致"],
  transferSizeDiffers: ["Transferred file size mismatch", "传输的文件大小不一致"],
  fileChecksumDiffers: ["File checksum mismatch", "文件校验失败"],
  attachmentSizeDiffers: ["Attachment size mismatch", "附件大小不一致"],
  attachmentChecksumDiffers: ["Attachment checksum mismatch", "附件校验失败"],
  imageInvalid: ["Invalid image preview or image exceeds 16 MB", "图片无效或超过 16 MB"],
  noImage: ["This file is not a supported image", "不支持此图片格式"],
  imageNotDownloaded: ["Image download failed", "图片下载失败"],
} as const satisfies FailureTable;
