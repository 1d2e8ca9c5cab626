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
  imageNotDownloaded: ["Image download failed", "图片下载失败"],
} as const satisfies FailureTable;
