import type { FailureTable } from "#engine/shared/failures.ts";

/** Canvases, cards, their deletions, memories, and the database that holds them. */
export const workspaceFailures = {
  canvasMissing: ["画布不存在或已被删除", "This canvas has been deleted."],
  cardMissing: ["方框不存在或已被删除", "This card has been deleted."],
  parentMissing: ["父节点不存在或不属于当前画布", "The card that this message answers is no longer on this canvas."],
  notWrittenByHand: ["只能直接编辑手动方框", "Only cards that were written by hand can be edited."],

  awaitingDeletion: [
    "该方框正在等待删除，请先撤销或完成删除",
    "This card is about to be deleted. Undo or finish the deletion first.",
  ],
  alreadyStaged: ["该方框正在等待删除", "This card is about to be deleted."],
  deletionDone: ["这次删除已完成", "This deletion is already done."],
  deletionIdTaken: ["删除操作标识已被使用", "The ID of this deletion is taken."],
  deletionIdInvalid: ["删除操作标识无效", "The ID of this deletion is not valid."],
  notToBeUndone: ["无权撤销这次删除或方框不匹配", "This deletion belongs to another card and cannot be undone here."],
  deletionExpired: ["这次删除已失效，方框已恢复", "This deletion has expired, and the card is back."],
  deletionOfOtherCard: ["删除操作与方框不匹配", "This deletion belongs to another card."],

  memorySourceMissing: ["记忆来源方框不存在", "The card that this memory comes from is gone."],
  memoryChanged: ["记忆版本已变化，请刷新", "This memory has changed meanwhile. Open it again."],
  memoryEmpty: ["记忆内容不能为空", "A memory cannot be empty."],
  memorySummaryInvalid: [
    "Provide a nonempty memory summary of at most 300 characters",
    "记忆摘要不能为空，且不超过 300 个字符",
  ],
  canvasNotEmpty: ["Select an empty canvas", "请选择一个空画布"],
  positionsInvalid: ["Invalid canvas positions", "画布位置数据无效"],
  positionInvalid: ["Invalid canvas position", "画布位置无效"],
  sizeInvalid: ["Invalid canvas size", "方框大小无效"],

  storageFull: ["设备存储空间不足", "No space left on this device."],
  databaseClosed: ["无法打开 IndexedDB", "The browser’s database could not be opened"],
  requestDiscarded: ["Account changed; previous workspace request discarded", "账号已切换，之前的操作已取消"],
  resultDiscarded: ["Account changed; previous workspace result discarded", "账号已切换，之前的结果已忽略"],
} as const satisfies FailureTable;
