import type { FailureTable } from "#engine/shared/failures.ts";

/** Agents on other computers. A text with both languages in it, "中文 / English", needs no row. */
export const remoteFailures = {
  signIn: ["Sign in to your Mossferry account to use remote Agent control", "请登录 Mossferry 账号以使用远程 Agent"],
} as const satisfies FailureTable;
