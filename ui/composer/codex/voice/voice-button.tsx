/*
 * Shows the conversation's phase as one button that starts or ends it, with the last error below.
 * All state comes from `useVoiceConversation`; what is worked out here is only how each phase
 * looks and what a press does. While "connecting", for example, the button shows the spinner and
 * already ends the conversation when pressed.
 */
import { translateError } from "#engine/language/translate-error.ts";
import { useLanguage } from "#engine/language/use-language.ts";
import { ActionIcon } from "#ui/shared/icons/action-icon.tsx";
import { NoticeLine } from "#ui/shared/panel/notice-line.tsx";
import type { VoiceConversation } from "../../draft/voice-store.ts";
import { useVoiceConversation } from "./use-voice-conversation.ts";
import "./voice-button.css";

/** Begins a conversation by voice, or lets it come to its end. */
export const VoiceButton = ({ onCardCreated }: Pick<VoiceConversation, "onCardCreated">) => {
  const { t } = useLanguage();
  const { available, phase, error, start, end } = useVoiceConversation();
  const hasBegun = phase !== "idle" && phase !== "starting";
  const isBusy = phase === "starting" || phase === "connecting";
  // In these two phases a press is dropped: one conversation is still loading, the other is
  // already ending.
  const isPassing = phase === "starting" || phase === "ending";
  const name = hasBegun ? t("结束语音对话", "End voice conversation") : t("开始语音对话", "Start voice conversation");
  const words = (): string => {
    if (phase === "ending") return t("正在结束…", "Ending…");
    return hasBegun ? t("结束语音", "End voice") : t("语音", "Voice");
  };
  // `start` reports its own failures to the store, so its promise can be left alone.
  const press = (): void => {
    if (hasBegun) end();
    else void start(onCardCreated);
  };
  return (
    <>
      <button
        type="button"
        className={`composer-tool-button agent-toggle codex-voice-button ${hasBegun ? "is-active" : ""}`}
        aria-label={name}
        title={
          available || hasBegun
            ? name
            : t("连接支持语音的 Codex，并选择工作目录", "Connect a voice-capable Codex and select a working directory")
        }
        aria-pressed={hasBegun}
        aria-busy={isBusy}
        disabled={phase === "idle" && !available}
        // Really disabled for that moment, it would lose the focus, and the keys their place.
        aria-disabled={isPassing || undefined}
        onClick={() => isPassing || press()}
      >
        {isBusy ? <span className="speech-spinner" aria-hidden="true" /> : <ActionIcon kind="dictation" />}
        <span>{words()}</span>
      </button>
      {error !== null && <NoticeLine tone="red">{translateError(error)}</NoticeLine>}
    </>
  );
};
