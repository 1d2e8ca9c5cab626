/*
 * Shows up to two things beside a file: a lasting mark that it is on this device, and one line of
 * text. While there is progress, that line tells of it and hides any outcome; afterwards it shows
 * the outcome with a button that forgets it. The two functions at the end turn progress and
 * outcome into words.
 */
import { pickText } from "#engine/language/language-store.ts";
import { translateError } from "#engine/language/translate-error.ts";
import { useLanguage } from "#engine/language/use-language.ts";
import type { DeliveryProgress } from "#engine/shared/event-hub.ts";
import { ActionIcon } from "#ui/shared/icons/action-icon.tsx";
import type { FileOutcome, GeneratedFileState } from "./use-generated-file.ts";
import "./file-state.css";

/** How things go with a file: beside whatever stands for it. */
export const FileState = ({
  file: { isHere, progress, outcome, forgetOutcome },
}: {
  readonly file: GeneratedFileState;
}) => {
  const { t } = useLanguage();
  return (
    <>
      {isHere && (
        <span
          className="file-mark"
          role="img"
          aria-label={t("已下载", "Downloaded")}
          title={t("已下载到此设备", "Downloaded to this device")}
        >
          <ActionIcon kind="check" />
        </span>
      )}
      {progress && (
        <span className="file-state" role="status">
          {isHere ? t("正在打开…", "Opening…") : progressText(progress)}
        </span>
      )}
      {!progress && outcome && (
        <span className="file-state" role={outcome.kind === "failed" ? "alert" : "status"}>
          {outcomeText(outcome)}
          <button type="button" aria-label={t("关闭", "Close")} onClick={forgetOutcome}>
            ×
          </button>
        </span>
      )}
    </>
  );
};

/**
 * A phase that has not reported a percentage yet counts as 0. Any phase other than the two named
 * here reads as the last step, where the bytes have arrived and the file is still being checked
 * and saved.
 */
const progressText = ({ phase, percent = 0 }: DeliveryProgress): string => {
  if (phase === "preparing") return `${pickText("正在准备文件", "Preparing file")} ${percent}%`;
  if (phase === "downloading") return `${pickText("正在下载文件", "Downloading file")} ${percent}%`;
  return pickText("下载 100%，正在校验并保存…", "Downloaded 100%, verifying and saving…");
};

/**
 * A failure with an action gets a general sentence before its reason, one without an action shows
 * the bare reason. Any kind besides `failed` and `saved` reads as a download that was merely
 * started.
 */
const outcomeText = (outcome: FileOutcome): string => {
  if (outcome.kind === "failed") {
    const reason = translateError(outcome.reason);
    return outcome.action
      ? `${pickText("无法打开或下载此路径", "Could not open or download this path")}: ${reason}`
      : reason;
  }
  return outcome.kind === "saved"
    ? pickText("已保存到本机，点击即可打开", "Saved locally. Click to open.")
    : pickText("已发起下载，请到下载目录查看", "Download started. Check your Downloads.");
};
