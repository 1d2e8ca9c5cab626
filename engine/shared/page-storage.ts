/**
 * Local storage as the app uses it: a convenience of this device. Where the page may not use it or it is full, nothing
 * is found and nothing is kept, and the app goes on.
 */
const tolerantStorage = (storage: () => Pick<Storage, "getItem" | "setItem" | "removeItem">) => ({
  getItem(key: string): string | null {
    try {
      return storage().getItem(key);
    } catch {
      return null;
    }
  },
  setItem(key: string, value: string): void {
    try {
      storage().setItem(key, value);
    } catch {}
  },
  removeItem(key: string): void {
    try {
      storage().removeItem(key);
    } catch {}
  },
});

export const pageStorage = tolerantStorage(() => localStorage);
/** Outlives a reload of the page, but not the app. */
export const sessionPageStorage = tolerantStorage(() => sessionStorage);
