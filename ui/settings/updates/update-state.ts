/*
 * Holds the rules by which checks, installations and polls change what the update section shows.
 * The events come from two sides: the calls the user starts and the polls that run beside them.
 * Both can write `progress` and `busy`, so much of the logic settles which of them counts at a
 * given moment. The functions are pure and return a new state or the unchanged one. Messages are
 * kept as ids and worded only when shown, so they follow a change of language.
 */
import type { UpdateInstallResult } from "#engine/host/updates/install-update.ts";
import type { UpdateInfo } from "#engine/host/updates/release-feed.ts";
import type { UpdateProgressState } from "#engine/host/updates/update-progress.ts";
import { isUpdateBusy } from "./update-phases.ts";

export interface UpdateState {
  /**
   * Null until a check has succeeded; a later check that fails leaves the last answer in place.
   */
  readonly info: UpdateInfo | null;
  readonly progress: UpdateProgressState | null;
  /** While anything is under way, no button can be pressed. */
  readonly busy: "checking" | "installing" | null;
  readonly message: UpdateMessage | null;
  /** An installation went on in front of the user's eyes. How an earlier one ended is no news. */
  readonly hasSeenWork: boolean;
  /** How many times in a row there was no progress to tell. */
  readonly emptyAnswers: number;
}

export interface UpdateMessage {
  /**
   * Tied to the keys of the table, so an id without a text does not compile.
   */
  readonly id: keyof typeof updateMessages;
  /** What stands behind it. */
  readonly reason?: string;
}

export type UpdateEvent =
  | { readonly type: "check-started" | "check-ended" }
  | { readonly type: "checked"; readonly info: UpdateInfo }
  | { readonly type: "told"; readonly message: UpdateMessage }
  | { readonly type: "install-started" }
  | { readonly type: "installed"; readonly action: UpdateInstallResult["action"] }
  | { readonly type: "install-failed"; readonly error: string }
  | { readonly type: "restart-started" | "restart-ended" }
  /** `isInstalling` while the call that began the installation has not returned. */
  | { readonly type: "polled"; readonly progress: UpdateProgressState | null; readonly isInstalling: boolean };

/**
 * Begins as "checking", because the hook starts a check on mounting; the buttons are disabled from
 * the first render on.
 */
export const initialUpdateState: UpdateState = {
  info: null,
  progress: null,
  busy: "checking",
  message: null,
  hasSeenWork: false,
  emptyAnswers: 0,
};

export const updateReducer = (state: UpdateState, event: UpdateEvent): UpdateState => {
  switch (event.type) {
    case "check-started":
      return { ...state, busy: "checking", message: null };
    case "checked":
      return { ...state, info: event.info, message: { id: event.info.available ? "newVersion" : "upToDate" } };
    case "told":
      return { ...state, message: event.message };
    case "check-ended":
      // Polls may have found an installation while the check ran. Its "installing" must survive
      // the end of the check, or the buttons would be freed in the middle of the work.
      return { ...state, busy: state.busy === "installing" ? state.busy : null };
    case "install-started": {
      // In the other install modes null clears the message of the last check.
      const message = state.info?.installMode === "android-native" ? ({ id: "androidStarts" } as const) : null;
      // The phase is set here so that progress shows before the first poll answers.
      return { ...state, busy: "installing", progress: { phase: "checking" }, message, hasSeenWork: true };
    }
    case "installed":
      // The outcome is spread last and so overrides `busy`, `progress` and `message`. Counting
      // starts afresh, so empty answers from before do not count against a download that has just
      // begun.
      return { ...state, emptyAnswers: 0, ...outcomes[event.action] };
    case "install-failed":
      return { ...state, busy: null, progress: { phase: "error", error: event.error }, message: null };
    case "restart-started":
      return { ...state, busy: "installing" };
    case "restart-ended":
      return { ...state, busy: null };
    case "polled":
      return afterPoll(state, event.progress, event.isInstalling);
  }
};

/**
 * `satisfies` demands an entry for each action an installation can return, so a new action does
 * not compile until its outcome is decided here.
 */
const outcomes = {
  "up-to-date": { busy: null, progress: { phase: "done" }, message: { id: "alreadyLatest" } },
  // The phone goes on by itself, and the polls tell of it.
  "android-download-started": {
    busy: "installing",
    progress: { phase: "downloading", downloadedBytes: 0 },
    message: { id: "androidGoesOn" },
  },
  "download-opened": { busy: null, progress: null, message: { id: "downloadOpened" } },
  "release-opened": { busy: null, progress: null, message: { id: "releaseOpened" } },
} as const satisfies Record<UpdateInstallResult["action"], Partial<UpdateState>>;

/**
 * Merges one poll into the state: running work sets `busy` to "installing", and its end, or
 * silence, releases it.
 */
const afterPoll = (state: UpdateState, told: UpdateProgressState | null, isInstalling: boolean): UpdateState => {
  const isWork = isUpdateBusy(told);
  // While the call is still out, an answer without work may belong to an earlier installation. The
  // state stays whole, so neither the "checking" phase nor the count of empty answers changes.
  if (isInstalling && !isWork) return state;
  // An error right after opening is dropped, while the same error after a poll that told of
  // "downloading" is shown.
  const isOldNews = !state.hasSeenWork && (told?.phase === "error" || told?.phase === "done");
  const progress = isOldNews ? null : told;
  // Old news counts as an empty answer too. Null, null gives 1 and 2, while null, "downloading",
  // null gives 1, 0, 1 and is not over.
  const emptyAnswers = progress ? 0 : state.emptyAnswers + 1;
  // One may come before the phone has begun. After two, it has nothing to do, whatever became of the download.
  const isOver = progress ? !isWork : emptyAnswers >= 2;
  // Only "installing" is released; a check that is still running ends through its own event.
  const idle = isOver && state.busy === "installing" ? null : state.busy;
  return {
    ...state,
    progress,
    emptyAnswers,
    busy: isWork ? "installing" : idle,
    hasSeenWork: state.hasSeenWork || isWork,
  };
};

/**
 * Each entry holds Chinese first, then English. The two failure texts end in a colon because the
 * reason is put directly behind them.
 */
export const updateMessages = {
  newVersion: ["检查完成，发现新版本。", "Check complete. A new version is available."],
  upToDate: ["检查完成，当前已是最新版本。", "Check complete. You are up to date."],
  checkFailed: ["检查更新失败：", "Update check failed: "],
  alreadyLatest: ["当前已经是最新版本", "You already have the latest version"],
  androidStarts: [
    "正在通过安卓系统下载并校验 APK，完成后会自动打开安装界面…",
    "Downloading and verifying the APK with Android. The installer will open when ready…",
  ],
  androidGoesOn: [
    "更新任务已交给安卓系统；校验完成后会打开安装界面。如未出现或已取消，可再次点击“下载并更新”。",
    "Android is handling the update and will open the installer after verification. If it does not appear or you cancel it, tap “Download and update” again.",
  ],
  downloadOpened: [
    "新版 APK 下载已打开；下载完成后请按系统提示安装。",
    "The new APK download is open. Install it when the download completes.",
  ],
  releaseOpened: [
    "发布页已打开。当前 iOS 版本仅提供模拟器安装包。",
    "The release page is open. The current iOS build is simulator-only.",
  ],
  restartFailed: ["重启失败：", "Restart failed: "],
} as const;
