/*
 * Shows the current version, offers the check and the installation, and reports how they go. The
 * hook supplies the state and the two actions, and everything here is derived from that state. One
 * button serves to download, to open the release page and to restart, so its label has to follow
 * the same phase by which the hook chooses its action. Until a check has succeeded there is no
 * version block, and so no such button.
 */
import { translateErrorText } from "#engine/language/translate-error.ts";
import { useLanguage } from "#engine/language/use-language.ts";
import { StatusLine } from "#ui/shared/controls/status-line.tsx";
import { useKeptDisabled } from "#ui/shared/controls/use-kept-disabled.ts";
import { isUpdateBusy } from "./update-phases.ts";
import { UpdateProgressView } from "./update-progress-view.tsx";
import { type UpdateMessage, type UpdateState, updateMessages } from "./update-state.ts";
import { useUpdate } from "./use-update.ts";
import "../settings-panel.css";
import "./update-section.css";

/** Which version of the app this is, and the way to a newer one. */
export const UpdateSection = () => {
  const { t } = useLanguage();
  const { state, check, install } = useUpdate();
  const { info, progress, busy, message } = state;
  const isChecking = busy === "checking";
  const checkDisabled = useKeptDisabled(busy !== null);
  const installDisabled = useKeptDisabled(busy !== null);
  // The message gives way to a failure or to running work, which the progress view already
  // describes. It returns in resting phases: hidden during "downloading", shown with "done".
  const shownMessage = progress?.phase === "error" || isUpdateBusy(progress) ? null : message;
  return (
    <section className="update-section">
      <div className="update-head">
        <h3>{t("应用更新", "App updates")}</h3>
        <button type="button" className="button" aria-busy={isChecking} onClick={check} {...checkDisabled}>
          {isChecking ? t("检查中…", "Checking…") : t("检查更新", "Check now")}
        </button>
      </div>
      {info && (
        <div className={info.available ? "version is-available" : "version"}>
          <span>{t(`当前版本：v${info.currentVersion}`, `Current：v${info.currentVersion}`)}</span>
          <span>
            {info.available
              ? t(`发现新版本：v${info.latestVersion}`, `New version：v${info.latestVersion}`)
              : t("已是最新版本", "Up to date")}
          </span>
          {(info.available || progress?.phase === "awaiting-restart") && (
            <button type="button" className="button button-ink" onClick={install} {...installDisabled}>
              {t(...installLabel(state))}
            </button>
          )}
        </div>
      )}
      {progress && <UpdateProgressView progress={progress} android={info?.platform === "android"} />}
      <StatusLine text={shownMessage ? t(...messageText(shownMessage)) : ""} />
    </section>
  );
};

/**
 * The reason is translated once for each language and put behind the matching text, so that `t`
 * can choose between two finished sentences.
 */
const messageText = ({ id, reason = "" }: UpdateMessage): readonly [chinese: string, english: string] => {
  const [chinese, english] = updateMessages[id];
  return [chinese + translateErrorText(reason, "zh-CN"), english + translateErrorText(reason, "en")];
};

const installLabel = ({ info, progress, busy }: UpdateState): readonly [chinese: string, english: string] => {
  // Asked before `busy`, because a restart also sets `busy` to "installing" and the button would
  // otherwise speak of updating. The hook hands out `restart` in this same phase.
  if (progress?.phase === "awaiting-restart") return ["立即重启", "Restart now"];
  // With no info yet this is false and the download wording applies.
  const isPage = info?.installMode === "release-page";
  if (busy === "installing") return isPage ? ["正在打开…", "Opening…"] : ["正在更新…", "Updating…"];
  return isPage ? ["查看新版本", "View release"] : ["下载并更新", "Download and update"];
};
