import type { Language } from "#engine/shared/language-choice.ts";

/** True when the text says that this version of the app must be updated. */
export const isUpgradeRequiredError = (text: string | null | undefined): boolean => upgradeRequired.test(text ?? "");

/** The backend's machine codes and the platform's network failures in words; other texts stay as they are. */
export const describeServiceError = (text: string, language: Language): string => {
  const row = descriptions.find(({ pattern }) => pattern.test(text));
  return row?.[language] ?? text;
};

const upgradeRequired =
  /UPGRADE_REQUIRED|当前版本已停用|当前版本不再受支持|This version requires an update|This version is no longer supported|Please update Mossferry/i;

const descriptions: readonly ({ readonly pattern: RegExp } & Readonly<Record<Language, string>>)[] = [
  {
    pattern: upgradeRequired,
    en: "This version is no longer supported. Please update to the latest version.",
    "zh-CN": "当前版本已停用，请更新到最新版。",
  },
  {
    pattern: /CLIENT_VERSION_VERIFICATION_FAILED|暂时无法验证版本|Unable to verify this version/i,
    en: "Unable to verify this version. Check your internet connection and try again.",
    "zh-CN": "暂时无法验证版本，请检查网络连接后重试。",
  },
  {
    pattern:
      /fetch failed|failed to fetch|network request failed|networkerror when attempting to fetch|timeout|ETIMEDOUT|ECONNRESET|ENOTFOUND/i,
    en: "Unable to connect to the service. Check your internet connection and try again.",
    "zh-CN": "暂时无法连接服务，请检查网络连接后重试。",
  },
];
