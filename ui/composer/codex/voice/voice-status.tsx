/*
 * Shows the state of a voice conversation in words and with a dot, from the phase and the muted
 * flag in the voice store. The mute button writes the flag back to that store, from which the
 * words, the dot and the button's own label follow, while the stop button calls stopCurrentTurn
 * and changes nothing here itself.
 */
import { useLanguage } from "#engine/language/use-language.ts";
import { stopCurrentTurn } from "../../draft/submit-draft.ts";
import { useVoiceStore, voiceStore } from "../../draft/voice-store.ts";
import "./voice-status.css";

/** How the conversation stands, and what can be done to it at once. */
export const VoiceStatus = () => {
  const { t } = useLanguage();
  const phase = useVoiceStore((state) => state.phase);
  const muted = useVoiceStore((state) => state.muted);
  const isConnecting = phase === "starting" || phase === "connecting";
  // The order decides what is told: a muted conversation that is ending says "Finishing reply…",
  // and the microphone is mentioned only in the remaining phases.
  const words = (): string => {
    if (isConnecting) return t("正在连接语音…", "Connecting voice…");
    if (phase === "ending") return t("播完后结束", "Finishing reply…");
    return muted
      ? t("语音对话 · 麦克风已静音", "Voice conversation · microphone muted")
      : t("语音对话中", "Voice conversation active");
  };
  // With undefined React leaves the attribute out. A plain false would be written as "false", and
  // a style that asks only for the attribute would still match.
  return (
    <div className="codex-voice-status" data-connecting={isConnecting || undefined}>
      <p role="status">
        {isConnecting ? (
          <span className="speech-spinner" aria-hidden="true" />
        ) : (
          <i className="codex-voice-dot" data-tone={muted || phase === "ending" ? "amber" : "green"} />
        )}
        <span>{words()}</span>
      </p>
      {isConnecting && <i className="ferry-line codex-voice-connection-track" />}
      <button
        type="button"
        className="button codex-voice-mute"
        aria-pressed={muted}
        disabled={phase !== "active"}
        onClick={() => voiceStore.setState({ muted: !muted })}
      >
        {muted ? t("取消静音", "Unmute") : t("静音", "Mute")}
      </button>
      {!isConnecting && (
        <button type="button" className="button codex-voice-interrupt" onClick={stopCurrentTurn}>
          {t("停止", "Stop")}
        </button>
      )}
    </div>
  );
};
