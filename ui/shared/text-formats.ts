import { pickLanguage, pickText } from "#engine/language/language-store.ts";
import type { SyncStatusEvent, TokenUsage } from "#engine/shared/event-hub.ts";
import type { Language } from "#engine/shared/language-choice.ts";

/** "5 minutes ago" in the current language; from 30 days on, the date. */
export const formatRelativeTime = (timestamp: number, now = Date.now()): string => {
  const minutes = Math.floor((now - timestamp) / 60_000);
  const hours = Math.floor(minutes / 60);
  const days = Math.floor(hours / 24);
  if (minutes < 1) return pickText("刚刚", "just now");
  if (minutes < 60) return timeAgo(minutes, "分钟", "minute");
  if (hours < 24) return timeAgo(hours, "小时", "hour");
  if (days < 30) return timeAgo(days, "天", "day");
  return dateText(new Date(timestamp));
};

/** As the browser's own format writes it, which WebKit takes up to a millisecond to make for each row of a list. */
const dateText = (date: Date): string => {
  const [year, month, day] = [date.getFullYear(), date.getMonth() + 1, date.getDate()];
  return pickText(`${year}/${month}/${day}`, `${month}/${day}/${year}`);
};

const timeAgo = (count: number, chineseUnit: string, englishUnit: string): string =>
  pickText(`${count} ${chineseUnit}前`, `${count} ${englishUnit}${count === 1 ? "" : "s"} ago`);

/** "input 1200 / output 350 tokens"; the total only where neither of the two is known. */
export const formatTokenUsage = (usage: TokenUsage | null | undefined): string | undefined => {
  const sides = [
    ...counted(pickText("输入", "input"), usage?.inputTokens),
    ...counted(pickText("输出", "output"), usage?.outputTokens),
  ];
  const pieces = sides.length > 0 ? sides : counted(pickText("共", "total"), usage?.totalTokens);
  return pieces.length > 0 ? `${pieces.join(" / ")} tokens` : undefined;
};

const counted = (label: string, count: number | undefined): readonly string[] =>
  typeof count === "number" ? [`${label} ${count}`] : [];

export const syncPendingReasonText = (
  reason: NonNullable<SyncStatusEvent["pendingReason"]>,
  language: Language,
): string => {
  switch (reason) {
    case "missing-records":
      return pickLanguage(
        language,
        "等待关联记录到齐，将自动继续同步。",
        "Waiting for related records; sync will continue automatically.",
      );
    case "attachments":
      return pickLanguage(
        language,
        "等待附件上传完成，将自动继续同步。",
        "Waiting for attachments; sync will continue automatically.",
      );
    case "remote-updates":
      return pickLanguage(
        language,
        "其他设备仍在更新，将自动继续同步。",
        "Other devices are still updating. Sync will continue automatically.",
      );
  }
};
