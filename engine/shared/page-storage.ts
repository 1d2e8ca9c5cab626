/**
 * Local storage as the app uses it: a convenience of this device. Where the page may not use it or it is full, nothing
 * is found and nothing is kept, and the app goes on.
 */
export const pageStorage = {
  getItem(key: string): string | null {
    try {
      return localStorage.getItem(key);
    } catch {
      return null;
    }
  },
  setItem(key: string, value: string): void {
    try {
      localStorage.setItem(key, value);
    } catch {}
  },
  removeItem(key: string): void {
    try {
      localStorage.removeItem(key);
    } catch {}
  },
};
