import { useEffect, useRef, useState } from "react";
import {
  isBuiltInDictation,
  isUsableSpeechProvider,
  liveTranscribeModel,
  speechProviderKind,
} from "#engine/dictation/speech-models.ts";
import type { AppState } from "#ui/store/app-state.ts";
import { setBanner, useAppStore } from "#ui/store/app-store.ts";
import { cleanErrorMessage } from "#ui/store/error-text.ts";
import type { DictatedDraft, DictationRequest } from "./dictation-request.ts";
import { onLeaving } from "./on-leaving.ts";

export interface DictationController {
  readonly available: boolean;
  readonly phase: DictationPhase;
  /** Begins a dictation, ends the recording, or calls off what still runs. */
  readonly toggle: () => void;
}

export type DictationPhase =
  | "idle"
  /** Waits for the microphone. */
  | "permission"
  | "recording"
  /** All is said, and not all of it written. */
  | "transcribing";

type DictationRun = Pick<DictationRequest, "finish"> & { readonly cancel: AbortController };

/**
 * Dictation into one draft. `key` names it: with another one, another service or another account a running dictation is
 * called off, and so it is when the app goes out of sight.
 */
export const useDictation = (key: string, draft: DictatedDraft): DictationController => {
  const kind = useAppStore(dictationKind);
  const service = useAppStore(({ settings }) => `${settings?.dictationProviderId} ${settings?.dictationModel}`);
  const [phase, setPhase] = useState<DictationPhase>("idle");
  const current = useRef<DictationRun | null>(null);

  const cancel = (): void => {
    current.current?.cancel.abort();
    current.current = null;
    setPhase("idle");
  };

  const start = async (): Promise<void> => {
    if (!kind) return;
    const run: DictationRun = { finish: new AbortController(), cancel: new AbortController() };
    const { signal } = run.cancel;
    current.current = run;
    setPhase("permission");
    run.finish.signal.addEventListener("abort", () => signal.aborted || setPhase("transcribing"));
    const stopWatching = onLeaving(cancel, "first");
    try {
      const { dictate } = await import("./dictate.ts");
      await dictate({ kind, draft, onRecording: () => setPhase("recording"), finish: run.finish, signal });
    } catch (error) {
      if (!signal.aborted) setBanner(cleanErrorMessage(error));
    } finally {
      stopWatching();
      if (!signal.aborted) {
        current.current = null;
        setPhase("idle");
      }
    }
  };

  // biome-ignore lint/correctness/useExhaustiveDependencies: with any of these it is another dictation
  useEffect(() => cancel, [key, service, kind]);

  const toggle = (): void => {
    if (!current.current) void start();
    else if (phase === "recording") current.current.finish.abort();
    else cancel();
  };
  return { available: kind !== null, phase, toggle };
};

/** How speech becomes text by the settings. Null when it cannot. */
const dictationKind = ({ settings, providers }: AppState): DictationRequest["kind"] | null => {
  if (!settings || !canRecord()) return null;
  const { dictationProviderId: id, dictationModel: model } = settings;
  const isBuiltIn = isBuiltInDictation(id);
  const provider = providers.find((listed) => listed.id === id);
  if (!isBuiltIn && !(provider && isUsableSpeechProvider(provider))) return null;
  if (!model || model === liveTranscribeModel) return "live";
  return isBuiltIn || (provider && speechProviderKind(provider) === "mistral") ? "wav" : "recording";
};

/** A page that did not come over a safe connection has no media devices. */
const canRecord = (): boolean => "mediaDevices" in navigator && "MediaRecorder" in window;
