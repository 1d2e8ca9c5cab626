import { useEffect, useState } from "react";
import { useAppStore } from "#ui/store/app-store.ts";
import { evictCachedImage, getCachedImage, loadCachedImage } from "./generated-image-cache.ts";

export interface GeneratedImageState {
  /** An address that holds the picture. */
  readonly image: string | null;
  readonly isLoading: boolean;
  /** Why the last try failed, as far as there was a reason. */
  readonly failure: unknown;
  /** Tries again at once, and then as often as at first. */
  readonly retry: () => void;
  /** For a picture that the page cannot draw. */
  readonly refuse: () => void;
}

interface Progress extends Pick<GeneratedImageState, "image" | "isLoading" | "failure"> {
  /** How often it was tried again by itself. */
  readonly retries: number;
  /** Another one loads once more. */
  readonly attempt: number;
}

const mostRetries = 3;
const firstPauseMs = 2_000;

/**
 * A picture on the card's computer, which may not have written it yet, or be away for a moment. It is read anew when the
 * turn ends. Another picture needs another component.
 */
export const useGeneratedImage = (nodeId: string, source: string): GeneratedImageState => {
  const cardStatus = useAppStore(({ nodes }) => nodes.get(nodeId)?.status);
  const cacheKey = JSON.stringify([nodeId, source, cardStatus]);
  const [progress, setProgress] = useState<Progress>(() => ({
    image: getCachedImage(cacheKey) ?? null,
    isLoading: true,
    failure: null,
    retries: 0,
    attempt: 0,
  }));
  const { image, isLoading, retries, attempt } = progress;

  // biome-ignore lint/correctness/useExhaustiveDependencies: another attempt loads once more
  useEffect(() => {
    let isWanted = true;
    const end = (loaded: string | null, failure: unknown): void => {
      // A picture that was there stays, also when the computer has gone meanwhile.
      if (isWanted) setProgress((now) => ({ ...now, image: loaded || now.image, isLoading: false, failure }));
    };
    setProgress((now) => (now.isLoading ? now : { ...now, isLoading: true }));
    loadCachedImage(cacheKey, () => api.codex.readGeneratedImage(nodeId, source)).then(
      (loaded) => end(loaded, null),
      (error) => end(null, error),
    );
    return () => {
      isWanted = false;
    };
  }, [cacheKey, nodeId, source, attempt]);

  const isMissing = image === null && !isLoading;
  useEffect(() => {
    if (!isMissing || retries >= mostRetries) return undefined;
    const again = (): void =>
      setProgress((now) => ({ ...now, isLoading: true, retries: now.retries + 1, attempt: now.attempt + 1 }));
    const timer = setTimeout(again, firstPauseMs * 2 ** retries);
    return () => clearTimeout(timer);
  }, [isMissing, retries]);

  return {
    image,
    isLoading,
    failure: progress.failure,
    retry: () => setProgress((now) => ({ ...now, isLoading: true, retries: 0, attempt: now.attempt + 1 })),
    refuse: () => {
      evictCachedImage(cacheKey);
      setProgress((now) => ({ ...now, image: null }));
    },
  };
};
