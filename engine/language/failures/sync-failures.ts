/*
 * Pairs the messages of a sync with their translations, in both directions. Rows whose first text
 * holds Chinese serve English readers, and the rows that begin in English serve Chinese readers,
 * so the order within a pair decides who sees it translated. Matching is exact, down to the
 * half-width comma in recordsIncomplete.
 */
import type { FailureTable } from "#engine/shared/failures.ts";

/**
 * The two damagedFiles rows translate to nothing on purpose: an English reader loses the Chinese
 * line and a Chinese reader the English one, so one line of the warning is left. The closing "\n"
 * belongs to the match, so no blank line stays behind. As both begin with {count}, whatever stands
 * before the number on the same line is removed with it.
 */
export const syncFailures = {
  keysUnreadable: [
    "本机有 API Key 暂时无法从安全存储读取，其他记录已继续同步",
    "Some local API keys cannot currently be read from secure storage. Other records have continued syncing.",
  ],
  parentCycle: ["远端节点的父子关系存在循环", "Remote nodes contain a parent-child cycle"],
  keyRowInvalid: ["云端 Provider Key 数据无效", "The cloud holds an API key record that is not valid"],
  keyFormatInvalid: ["云端 Provider Key 格式无效", "The cloud holds an API key in an unknown form"],

  fileLostHere: [
    "附件“{name}”的本地文件缺失或损坏，节点尚未同步",
    "The local file for attachment “{name}” is missing or damaged. The node has not synced yet.",
  ],
  cloudFileDamaged: ["云端附件“{name}”内容校验失败", "Content verification failed for cloud attachment “{name}”."],
  cloudFileUnfit: [
    "云端附件“{name}”内容异常，请在保留原图的设备上重新同步",
    "The cloud’s copy of the attachment “{name}” is damaged. Sync again on the device that has the original.",
  ],
  uploadedFileDiffers: [
    "附件“{name}”上传后内容不一致，将在下次同步重试",
    "The attachment “{name}” did not arrive as it was sent. It will be sent again with the next sync.",
  ],
  /** From other versions. */
  recordsIncomplete: [
    "有 {count} 个远端节点暂缺父节点或画布,将在下次同步重试",
    "{count} remote node(s) are missing a parent or canvas. Sync will retry next time.",
  ],
  // Both stand in one warning, each on its own line, with the names of the files below.
  damagedFilesInChinese: [
    "{count} 个云端附件大小或内容异常，请在保留原图的设备上打开应用并同步，应用会尝试自动恢复。文字和其他附件仍正常同步。\n",
    "",
  ],
  damagedFilesInEnglish: [
    "{count} cloud attachment(s) need restoration. Open and sync the device with the original file to attempt automatic recovery. Text and other attachments still sync.\n",
    "",
  ],

  revisionsInvalid: ["Invalid sync revisions", "云端返回的同步版本无效"],
  signInToSync: ["Sign in to Mossferry", "请先登录 Mossferry"],
  canvasNotSynced: ["Sync new canvas failed", "同步新画布失败"],
  answerInvalid: ["Invalid answer", "云端返回的内容无效"],
  samePageTwice: ["The same page came twice", "云端重复返回了同一页数据"],
  uploadBroken: ["Attachment upload network error", "上传附件时网络出错"],
} as const satisfies FailureTable;
