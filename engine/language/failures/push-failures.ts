import type { FailureTable } from "#engine/shared/failures.ts";

/** What keeps the notices that the backend sends to this phone from being ended. */
export const pushFailures = {
  ownerMissing: ["Push registration owner unavailable", "无法确定推送登记所属的账号"],
  tokenMissing: ["Push token unavailable; please retry signing out", "系统推送服务暂时没有响应，请稍后重试退出登录"],
} as const satisfies FailureTable;
