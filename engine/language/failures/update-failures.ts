import type { FailureTable } from "#engine/shared/failures.ts";

/** Looking for a new version of the app, and installing it. */
export const updateFailures = {
  checkFailed: ["检查更新失败（HTTP {status}）", "The update service could not be asked (HTTP {status})"],
  feedInvalid: ["更新服务返回了无效数据", "The update service sent something that is no list of versions"],
  releasePageInvalid: ["更新服务返回了无效发布地址", "The update service named a release page that is not ours"],
  downloadMissing: ["该版本没有适用于 Android 的下载地址", "This version has no download for Android"],
  fileNameMissing: ["Android 更新缺少 APK 文件名", "The Android update has no file name"],
  checksumMissing: ["Android 更新缺少 SHA-256 校验文件", "The Android update has no SHA-256 checksum file"],
  checksumDownloadFailed: [
    "下载更新校验文件失败（HTTP {status}）",
    "The checksum file of the update could not be downloaded (HTTP {status})",
  ],
  checksumTooLarge: [
    "更新校验文件过大，已停止下载",
    "The checksum file of the update is too large. Its download was stopped.",
  ],
  checksumFormat: ["更新校验文件格式无效", "The checksum file of the update is not valid"],
  checksumOfOtherFile: ["更新校验文件与 APK 不匹配", "The checksum file does not belong to the APK"],
  releasePageMissing: ["该版本没有可用的发布地址", "This version has no release page"],
  popUpBlocked: [
    "浏览器阻止了更新页面，请允许弹出窗口后重试",
    "The browser blocked the update page. Allow pop-ups and try again.",
  ],
} as const satisfies FailureTable;
