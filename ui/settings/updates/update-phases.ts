/*
 * Interprets the phases of an installation: their wording, whether work is going on, and how far
 * it has come. Phases are plain strings, so the lookups here also have to cope with a name that is
 * in none of the tables. The state and the views both ask these functions, which keeps buttons,
 * bar and text in agreement.
 */
import type { UpdateProgressState } from "#engine/host/updates/update-progress.ts";

type Texts = readonly [chinese: string, english: string];

/** All phases that the app and the phone report of an installation. */
const phaseTexts: Readonly<Record<string, Texts>> = {
  checking: ["正在准备更新…", "Preparing update…"],
  "download-paused": [
    "下载已暂停，等待网络恢复；也可点击重试",
    "Download paused. Waiting for network; you can also retry.",
  ],
  "waiting-permission": [
    "请在系统设置中允许安装应用，返回后继续",
    "Allow app installation in system settings, then return to continue.",
  ],
  downloading: ["正在下载更新…", "Downloading update…"],
  verifying: ["正在校验更新包…", "Verifying update…"],
  extracting: ["安装 1/3：正在解压文件…", "Installation 1/3: Extracting files…"],
  installing: ["安装 2/3：正在替换应用…", "Installation 2/3: Replacing application…"],
  finishing: ["安装 3/3：正在完成配置…", "Installation 3/3: Finishing setup…"],
  restarting: ["正在完成更新并重启…", "Finishing update and restarting…"],
  "awaiting-restart": ["更新已准备好，等待确认重启", "Update ready. Waiting for you to restart"],
  "opening-installer": ["正在启动系统安装器…", "Starting system installer…"],
  "system-installing": [
    "正在更新系统安装，请在系统弹窗中授权…",
    "Updating system installation; authorize in the system dialog…",
  ],
  "installer-opened": [
    "更新已交给系统安装器，应用即将退出…",
    "Update handed to the system installer. The app will quit…",
  ],
  done: ["当前已是最新版本", "Already up to date"],
  error: ["更新失败", "Update failed"],
};

/**
 * Takes the place of the general "installer-opened" text, which announces that the app will quit.
 */
const androidInstallerTexts: Texts = [
  "安装器已打开，请按系统提示完成安装；如已取消，可点击重试",
  "Installer opened. Follow the system prompts; if cancelled, tap to retry.",
];

/**
 * A phase without a text is shown under its own name in both languages.
 */
export const phaseText = (phase: string, isAndroid: boolean): Texts =>
  isAndroid && phase === "installer-opened" ? androidInstallerTexts : (phaseTexts[phase] ?? [phase, phase]);

/** In these nothing goes on by itself. */
const restingPhases: ReadonlySet<string> = new Set([
  "download-paused",
  "waiting-permission",
  "done",
  "error",
  "installer-opened",
  "awaiting-restart",
  "restarting",
]);

/**
 * Only the resting phases are listed, so an unknown phase counts as busy, as "verifying" does.
 * Null means no installation and is not busy.
 */
export const isUpdateBusy = (progress: UpdateProgressState | null): boolean =>
  progress !== null && !restingPhases.has(progress.phase);

/**
 * A paused download still counts, so its percentage and byte counts stay visible.
 */
export const isDownload = ({ phase }: UpdateProgressState): boolean =>
  phase === "downloading" || phase === "download-paused";

const completePhases: ReadonlySet<string> = new Set(["awaiting-restart", "restarting", "done"]);

/** Null when nobody knows how much there is to do. */
export const updateProgressPercent = (progress: UpdateProgressState): number | null => {
  // Comes before the arithmetic, because these phases are complete even without byte counts.
  if (completePhases.has(progress.phase)) return 100;
  // A missing count becomes NaN, which carries through the division and ends as null below.
  const { downloadedBytes = Number.NaN, totalBytes = Number.NaN } = progress;
  // 5,242,880 of 10,485,760 bytes gives 50. Rounding down keeps 99.9 at 99, and the limits below
  // hold the result at 100 if more bytes arrive than were announced.
  const percent = Math.floor((downloadedBytes / totalBytes) * 100);
  return isDownload(progress) && totalBytes > 0 && Number.isFinite(percent)
    ? Math.min(100, Math.max(0, percent))
    : null;
};
