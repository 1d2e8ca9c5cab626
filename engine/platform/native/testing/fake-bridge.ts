import type { Platform } from "../../platform.ts";

/** A bridge that records what reaches the native side, and answers from a table, in which an error is a refusal. */
export interface FakeBridge {
  readonly platform: Platform;
  /** The calls since the last look, as "Plugin.method" with their options. */
  taken(): readonly (readonly [call: string, options: unknown])[];
  send(event: string, detail: unknown): void;
}

/**
 * Starts the app's platform on a phone of this name. The bridge's package reads the page when it is first loaded, so a
 * test file can have one phone only.
 */
export const startOnPhone = async (
  name: "ios" | "android",
  answers: Readonly<Record<string, unknown>>,
): Promise<FakeBridge> => {
  let calls: [string, unknown][] = [];
  const listeners = new Map<string, (detail: unknown) => void>();
  Object.assign(globalThis, {
    ...(name === "android" ? { androidBridge: {} } : { webkit: { messageHandlers: { bridge: {} } } }),
    Capacitor: {
      PluginHeaders: pluginHeaders(Object.keys(answers)),
      nativePromise: async (plugin: string, method: string, options: unknown) => {
        calls.push([`${plugin}.${method}`, options]);
        const answer = answers[`${plugin}.${method}`];
        if (answer instanceof Error) throw answer;
        return answer;
      },
      nativeCallback: (
        plugin: string,
        _method: string,
        { eventName }: { readonly eventName: string },
        listener: (detail: unknown) => void,
      ) => {
        listeners.set(`${plugin}.${eventName}`, listener);
        return String(listeners.size);
      },
    },
  });
  const { currentPlatform } = await import("../../current-platform.ts");
  return {
    platform: currentPlatform,
    taken: () => {
      const taken = calls;
      calls = [];
      return taken;
    },
    send: (event, detail) => listeners.get(event)?.(detail),
  };
};

/** What the native side says it has: the methods that the table answers, and events of every plugin. */
const pluginHeaders = (calls: readonly string[]): readonly unknown[] => {
  const methods = Map.groupBy(calls, (call) => call.split(".")[0]);
  return [...methods].map(([name, own]) => ({
    name,
    methods: [
      ...own.map((call) => ({ name: call.split(".")[1], rtype: "promise" })),
      { name: "addListener", rtype: "callback" },
      { name: "removeListener", rtype: "callback" },
    ],
  }));
};
