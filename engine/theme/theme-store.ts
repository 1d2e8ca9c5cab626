import type { pageStorage } from "#engine/shared/page-storage.ts";
import {
  normalizeThemePreference,
  resolveTheme,
  type ThemePreference,
  type ThemeSnapshot,
  themeKey,
} from "#engine/shared/theme-choice.ts";
import type { Unsubscribe } from "#engine/shared/unsubscribe.ts";

export interface ThemeStore {
  /** The same object until something changes. */
  getSnapshot(): ThemeSnapshot;
  setPreference(preference: unknown): void;
  subscribe(listener: () => void): Unsubscribe;
  /** Stops following the device and drops all listeners. */
  dispose(): void;
}

export interface ThemeStoreOptions {
  readonly storage: Pick<typeof pageStorage, "getItem" | "setItem">;
  /** Matches while the device is dark. */
  readonly media: Pick<MediaQueryList, "matches" | "addEventListener" | "removeEventListener">;
  readonly apply: (snapshot: ThemeSnapshot) => void;
}

/** Holds the choice, works out the look and keeps both in step with the device. */
export const createThemeStore = ({ storage, media, apply }: ThemeStoreOptions): ThemeStore => {
  const stored = storage.getItem(themeKey);
  let snapshot = resolveTheme(normalizeThemePreference(stored), media.matches);
  const listeners = new Set<() => void>();

  const update = (preference: ThemePreference): void => {
    const next = resolveTheme(preference, media.matches);
    if (next.preference === snapshot.preference && next.resolved === snapshot.resolved) return;
    snapshot = next;
    apply(next);
    for (const listener of [...listeners]) listener();
  };

  const applyDeviceTheme = (): void => update(snapshot.preference);

  media.addEventListener("change", applyDeviceTheme);
  if (stored !== snapshot.preference) storage.setItem(themeKey, snapshot.preference);
  apply(snapshot);

  return {
    getSnapshot: () => snapshot,
    setPreference: (value) => {
      const preference = normalizeThemePreference(value);
      storage.setItem(themeKey, preference);
      update(preference);
    },
    subscribe: (listener) => {
      listeners.add(listener);
      return () => listeners.delete(listener);
    },
    dispose: () => {
      media.removeEventListener("change", applyDeviceTheme);
      listeners.clear();
    },
  };
};
