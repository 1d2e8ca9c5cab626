/*
 * Renders the dictation button, whose label, icon and ARIA state follow the phase it is given. A
 * click has to pass useMeantPress before it reaches toggle. Keyboard events on the window feed a
 * ref, from which the click handler learns whether the soft keyboard was last going down and the
 * button should take the focus.
 */
import { type MouseEvent, useEffect, useRef } from "react";
import { useLanguage } from "#engine/language/use-language.ts";
import { useMeantPress } from "#ui/shared/gestures/use-meant-press.ts";
import { ActionIcon } from "#ui/shared/icons/action-icon.tsx";
import { keepFieldFocused } from "../keyboard/keep-keyboard-open.ts";
import type { DictationController, DictationPhase } from "./use-dictation.ts";
import "./dictation-button.css";

/** Leaves the soft keyboard as it is, up or down. */
export const DictationButton = ({ available, phase, toggle }: DictationController) => {
  const { t } = useLanguage();
  const isKeyboardHidden = useKeyboardHidden();
  const label = t(...labels[phase]);
  // The press that ends a recording is easily made twice, and the second would throw away all that was said.
  const isMeant = useMeantPress(phase === "transcribing" ? "call off" : "speak");
  const press = (click: MouseEvent<HTMLButtonElement>): void => {
    if (!isMeant(click)) return;
    // The field may still have the focus, and would bring the keyboard back as soon as text arrives.
    if (isKeyboardHidden.current) click.currentTarget.focus({ preventScroll: true });
    toggle();
  };
  return (
    <button
      type="button"
      className="composer-dictation"
      data-dictation-phase={phase}
      aria-label={label}
      aria-pressed={phase === "recording"}
      aria-busy={phase !== "idle"}
      title={available ? label : t("请在设置中启用语音输入", "Enable dictation in Settings")}
      disabled={!available}
      onPointerDown={keepFieldFocused}
      onMouseDown={(event) => event.preventDefault()}
      onClick={press}
    >
      <DictationIcon phase={phase} />
    </button>
  );
};

/**
 * Each pair is spread into t as its two arguments. As the record is keyed by DictationPhase, a new
 * phase does not compile until it has a label.
 */
const labels: Readonly<Record<DictationPhase, readonly [chinese: string, english: string]>> = {
  idle: ["开始听写", "Start dictation"],
  permission: ["麦克风准备中，请稍候；点击取消", "Preparing microphone; click to cancel"],
  recording: ["正在录音，点击结束听写", "Recording; click to stop dictation"],
  transcribing: ["正在识别，点击取消", "Transcribing; click to cancel"],
};

const DictationIcon = ({ phase }: { readonly phase: DictationPhase }) => {
  if (phase === "idle") return <ActionIcon kind="microphone" />;
  if (phase === "recording") return <ActionIcon kind="dictation" />;
  // Stands for both permission and transcribing. It is hidden from screen readers, since the
  // button's own label already tells the two apart.
  return <span className="speech-spinner" aria-hidden="true" />;
};

/**
 * A ref rather than state, because only the click handler reads it and no render depends on it. It
 * starts as false, so the focus stays where it is until a hide event has come.
 */
const useKeyboardHidden = () => {
  const hidden = useRef(false);
  useEffect(() => {
    const listening = new AbortController();
    for (const name of ["keyboardWillShow", "keyboardWillHide", "keyboardDidHide"]) {
      const note = (): void => {
        hidden.current = name !== "keyboardWillShow";
      };
      window.addEventListener(name, note, { signal: listening.signal });
    }
    // One abort removes all three listeners.
    return () => listening.abort();
  }, []);
  return hidden;
};
