/*
 * Combines a mute button, a volume slider and a test button for the notification sound. The
 * slider's position lives in useVolume until it is let go, and useSoundTest receives that same
 * position, so a volume can be heard before it is saved. Muting is saved at once and does not
 * touch the volume.
 */
import { useRef, useState } from "react";
import { pickText } from "#engine/language/language-store.ts";
import { useLanguage } from "#engine/language/use-language.ts";
import { useKeptDisabled } from "#ui/shared/controls/use-kept-disabled.ts";
import { ActionIcon } from "#ui/shared/icons/action-icon.tsx";
import { playOrExplain } from "#ui/store/account/notice-sound.ts";
import { saveSettings } from "#ui/store/account/settings-actions.ts";
import { setBanner, useAppStore } from "#ui/store/app-store.ts";
import "./notification-sound-row.css";

/** Mutes the sound of notices, sets how loud it is, and plays it. */
export const NotificationSoundRow = () => {
  const { t } = useLanguage();
  // Only an explicit false mutes; settings that are not loaded, or lack the value, count as
  // audible.
  const muted = useAppStore(({ settings }) => settings?.conversationNotificationSound === false);
  const { volume, move, save } = useVolume();
  const { isPlaying, play } = useSoundTest(volume);
  const testDisabled = useKeptDisabled(isPlaying || muted || volume === 0);
  const testLabel = isPlaying ? t("正在播放", "Playing") : t("试听提示音", "Test notification sound");
  return (
    <div className="sound-row">
      <button
        type="button"
        className="icon-button"
        aria-pressed={muted}
        aria-label={t("静音提示音", "Mute notification sound")}
        title={muted ? t("取消静音", "Unmute") : t("静音", "Mute")}
        onClick={() => saveMuted(!muted)}
      >
        <ActionIcon kind={muted ? "speaker-off" : "speaker"} />
      </button>
      <input
        type="range"
        min={0}
        max={100}
        step={1}
        value={volume}
        aria-label={t("提示音音量", "Notification sound volume")}
        aria-valuetext={`${volume}%`}
        onChange={({ target }) => move(target.valueAsNumber)}
        onPointerUp={save}
        onKeyUp={save}
        onBlur={save}
      />
      <output>{volume}%</output>
      <button
        type="button"
        className="icon-button"
        aria-label={testLabel}
        title={testLabel}
        aria-busy={isPlaying}
        onClick={play}
        {...testDisabled}
      >
        {isPlaying ? <SoundBars /> : <ActionIcon kind="play" />}
      </button>
    </div>
  );
};

const SoundBars = () => (
  <span className="sound-bars" aria-hidden="true">
    <i />
    <i />
    <i />
  </span>
);

/**
 * The setting says whether sound is on, the parameter whether it is off, hence the negation. The
 * button shows the stored state, so after a failure only the banner is needed.
 */
const saveMuted = (muted: boolean): Promise<void> =>
  saveSettings({ conversationNotificationSound: !muted }).catch(() =>
    setBanner(pickText("静音设置保存失败，请重试。", "Could not save mute setting. Please retry.")),
  );

/** Saved when the slider is let go: one step of it is no decision yet. */
const useVolume = () => {
  // Stands in at 50 while there is no stored volume.
  const stored = useAppStore(({ settings }) => settings?.conversationNotificationVolume ?? 50);
  // Null means the slider follows the store; a number, 0 included, is a position that overrides
  // it.
  const [moved, setMoved] = useState<number | null>(null);
  // A ref, since pointer up, key up and blur may call save in quick succession and each must see
  // the newest mark, not that of the last render.
  const isUnsaved = useRef(false);

  const save = async (): Promise<void> => {
    // Leaving the slider without moving it saves nothing.
    if (!isUnsaved.current || moved === null) return;
    // Cleared before the await, so a blur right after the pointer is released does not save the
    // same value twice. A move during the save sets it again, and the new position is then kept.
    isUnsaved.current = false;
    try {
      await saveSettings({ conversationNotificationVolume: moved });
    } catch {
      setBanner(pickText("音量保存失败，请重试。", "Could not save volume. Please retry."));
    }
    // What was saved is shown from now on, unless the slider moves again already.
    if (!isUnsaved.current) setMoved(null);
  };
  return {
    volume: moved ?? stored,
    move: (volume: number): void => {
      isUnsaved.current = true;
      setMoved(volume);
    },
    save,
  };
};

/**
 * Holds the playing flag that swaps the icon and disables the button until playOrExplain is done.
 * The volume is that of the current render, saved or not.
 */
const useSoundTest = (volume: number) => {
  const [isPlaying, setPlaying] = useState(false);
  const play = async (): Promise<void> => {
    setPlaying(true);
    await playOrExplain("done", { volume });
    setPlaying(false);
  };
  return { isPlaying, play };
};
