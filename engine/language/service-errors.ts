import { isConnectionFailure } from "#engine/shared/connection-failure.ts";
import type { Language } from "#engine/shared/language-choice.ts";

/** True when the text says that this version of the app must be updated. */
export const isUpgradeRequiredError = (text: string | null | undefined): boolean => upgradeRequired.test(text ?? "");

/** True when nobody could say whether this version may still be used. */
export const isVersionCheckFailure = (text: string): boolean =>
  /CLIENT_VERSION_VERIFICATION_FAILED|暂时无法验证版本|Unable to verify this version/i.test(text);

/**
 * True when a part of the app's own code did not come, as when an update has taken its file away. The words are those of
 * the web views and of what loads the styles.
 */
export const isMissingCodeError = (text: string): boolean => missingCode.test(text);

/** The backend's machine codes and the platform's network failures in words; other texts stay as they are. */
export const describeServiceError = (text: string, language: Language): string => {
  const row = descriptions.find(({ fits }) => fits(text));
  return row?.[language] ?? text;
};

const upgradeRequired =
  /UPGRADE_REQUIRED|当前版本已停用|当前版本不再受支持|This version requires an update|This version is no longer supported|Please update Mossferry/i;

const missingCode = /dynamically imported module|importing a module script failed|unable to preload css/i;

const descriptions: readonly ({ readonly fits: (text: string) => boolean } & Readonly<Record<Language, string>>)[] = [
  {
    fits: isUpgradeRequiredError,
    en: "This version is no longer supported. Please update to the latest version.",
    "zh-CN": "当前版本已停用，请更新到最新版。",
  },
  {
    fits: isVersionCheckFailure,
    en: "Unable to verify this version. Check your internet connection and try again.",
    "zh-CN": "暂时无法验证版本，请检查网络连接后重试。",
  },
  {
    // Before the next one, whose advice would be of no use here.
    fits: isMissingCodeError,
    en: "A part of the app could not be loaded. Close the app and open it again.",
    "zh-CN": "应用的一部分未能加载，请关闭应用后重新打开。",
  },
  {
    fits: isConnectionFailure,
    en: "Unable to connect to the service. Check your internet connection and try again.",
    "zh-CN": "暂时无法连接服务，请检查网络连接后重试。",
  },
];
