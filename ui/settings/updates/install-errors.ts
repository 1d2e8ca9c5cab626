/*
 * Turns the raw message of a failed installation into text the user can act on, in their language.
 * The tests run in order and the first match wins; a message that none of them knows is cleaned
 * and translated as it is.
 */
import { pickText } from "#engine/language/language-store.ts";
import { translateError } from "#engine/language/translate-error.ts";
import { cleanErrorMessage } from "#ui/store/error-text.ts";

/** The user changed their mind: that is no failure. */
export const isAdminAuthorizationCancelled = (message: string): boolean =>
  message.includes("管理员授权已取消，系统更新未完成");

/** Why an installation failed, and what helps. */
export const describeInstallError = (message: string): string => {
  // Stands first, so a cancelled authorization is never worded as a failure.
  if (isAdminAuthorizationCancelled(message)) {
    return pickText(
      "已取消管理员授权，更新未安装。你可以随时重试。",
      "Administrator authorization was cancelled. The update was not installed. You can retry at any time.",
    );
  }
  // The bare number -122 is matched as well, for messages that carry no EDQUOT name.
  if (/\bEDQUOT\b|disk quota exceeded|unknown system error -122/i.test(message)) {
    return pickText(
      "更新文件写入失败：存储配额已用尽。即使磁盘仍有剩余空间，临时目录或当前用户的配额也可能已满。请清理旧更新包或联系管理员提高配额，然后重试。",
      "Cannot write update files: storage quota exceeded. The temporary directory or your user quota may be full even when the disk has free space. Remove old update packages or ask your administrator to increase the quota, then retry.",
    );
  }
  // Matches by code or by wording, in either case: "ENOSPC" alone is enough.
  if (/\bENOSPC\b|no space left on device/i.test(message)) {
    return pickText(
      "更新文件写入失败：目标磁盘或临时目录的可用空间不足。请释放空间后重试。",
      "Cannot write update files: the destination disk or temporary directory is out of space. Free up space, then retry.",
    );
  }
  // Both codes lead to the same advice.
  if (/\b(?:EACCES|EPERM)\b|permission denied|operation not permitted/i.test(message)) {
    return pickText(
      "更新失败：没有访问更新目录或安装位置所需的权限。请检查目录权限或联系管理员，然后重试。",
      "Update failed: permission to access the update directory or installation location was denied. Check directory permissions or contact your administrator, then retry.",
    );
  }
  return translateError(cleanErrorMessage(message));
};
