import { vi } from "vitest";

/** What turns know of the page they run in. Install a new one for each test and let `vi.unstubAllGlobals` remove it. */
export interface TestPage {
  setHidden(hidden: boolean): void;
  /** How many listeners wait for anything that happens on the page. */
  listeners(): number;
}

export const installTestPage = (): TestPage => {
  const window = new CountingTarget();
  const document = Object.assign(new CountingTarget(), { hidden: false });
  vi.stubGlobal("window", window);
  vi.stubGlobal("document", document);
  return {
    setHidden: (hidden) => {
      document.hidden = hidden;
      document.dispatchEvent(new Event("visibilitychange"));
    },
    listeners: () => window.count + document.count,
  };
};

class CountingTarget extends EventTarget {
  readonly #listeners = new Map<string, Set<unknown>>();

  get count(): number {
    return [...this.#listeners.values()].reduce((sum, { size }) => sum + size, 0);
  }

  override addEventListener(type: string, listener: EventListener): void {
    this.#listeners.set(type, (this.#listeners.get(type) ?? new Set()).add(listener));
    super.addEventListener(type, listener);
  }

  override removeEventListener(type: string, listener: EventListener): void {
    this.#listeners.get(type)?.delete(listener);
    super.removeEventListener(type, listener);
  }
}
