import { createContext, use, useCallback, useId, useLayoutEffect, useSyncExternalStore } from "react";
import type { Unsubscribe } from "#engine/shared/unsubscribe.ts";

/** The pictures that one answer shows, in the order in which they arrived. */
export interface ImageRegistry {
  /** Until the returned function is called. */
  register(id: string, image: string): () => void;
  /** Whether the same picture was there before, under another path. */
  duplicate(id: string): boolean;
  subscribe(listener: () => void): Unsubscribe;
}

export const createImageRegistry = (): ImageRegistry => {
  const images = new Map<string, string>();
  const listeners = new Set<() => void>();
  const tell = (): void => {
    for (const listener of listeners) listener();
  };
  return {
    register: (id, image) => {
      images.set(id, image);
      tell();
      return () => {
        images.delete(id);
        tell();
      };
    },
    duplicate: (id) => {
      const [first = id] = [...images].find(([, image]) => image === images.get(id)) ?? [];
      return first !== id;
    },
    subscribe: (listener) => {
      listeners.add(listener);
      return () => listeners.delete(listener);
    },
  };
};

export const ImageRegistryContext = createContext<ImageRegistry | null>(null);

/** Whether the answer shows this picture already. Null stands for none. */
export const useDuplicateImage = (image: string | null): boolean => {
  const id = useId();
  const registry = use(ImageRegistryContext);
  useLayoutEffect(() => (image === null ? undefined : registry?.register(id, image)), [registry, id, image]);
  const subscribe = useCallback(
    (listener: () => void) => registry?.subscribe(listener) ?? (() => undefined),
    [registry],
  );
  return useSyncExternalStore(subscribe, () => registry?.duplicate(id) ?? false);
};
