import type { CallHead } from "../bridge/plugin-calls.ts";

/** Who listens to which event of which plugin. */
export class PluginEvents {
  readonly #deliver: (message: string) => void;
  readonly #listeners = new Map<string, readonly CallHead[]>();
  readonly #retained = new Map<string, readonly unknown[]>();

  constructor(deliver: (message: string) => void) {
    this.#deliver = deliver;
  }

  /** A retained event waits for the first listener. */
  notify(pluginId: string, eventName: string, data: unknown, retained = false): void {
    const key = `${pluginId}.${eventName}`;
    const listeners = this.#listeners.get(key) ?? [];
    if (listeners.length === 0 && retained) this.#retained.set(key, [...(this.#retained.get(key) ?? []), data]);
    for (const listener of listeners) {
      this.#deliver(JSON.stringify({ save: true, ...listener, success: true, data }));
    }
  }

  hasListeners(pluginId: string, eventName: string): boolean {
    return (this.#listeners.get(`${pluginId}.${eventName}`) ?? []).length > 0;
  }

  /** In place at once, so that nothing is missed; what has waited comes a moment later. */
  add(listener: CallHead, eventName: string): void {
    const key = `${listener.pluginId}.${eventName}`;
    this.#listeners.set(key, [...(this.#listeners.get(key) ?? []), listener]);
    const retained = this.#retained.get(key) ?? [];
    this.#retained.delete(key);
    setTimeout(() => {
      for (const data of retained) this.notify(listener.pluginId, eventName, data, true);
    }, 0);
  }

  remove(callbackId: unknown): void {
    for (const [key, listeners] of this.#listeners) {
      this.#listeners.set(
        key,
        listeners.filter((listener) => listener.callbackId !== callbackId),
      );
    }
  }
}
