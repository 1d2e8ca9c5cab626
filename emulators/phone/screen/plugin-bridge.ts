import { nextTask } from "#engine/shared/async.ts";
import {
  type CallHead,
  failureText,
  type PhonePlatform,
  type PluginEvent,
  PluginFailure,
  type PluginMethods,
  type PluginOptions,
  resultText,
  type SystemService,
} from "../bridge/plugin-calls.ts";
import type { CallRule } from "../emulated-phone.ts";
import { CallLog } from "./call-log.ts";
import { PluginEvents } from "./plugin-events.ts";

/**
 * Stands where the public bridge script expects the native side. Plugins that need the browser run here, all others
 * on the server.
 */
export class PluginBridge {
  readonly platform: PhonePlatform;
  readonly log = new CallLog();
  readonly events = new PluginEvents((message) => this.#deliver(message));
  /** Leads a call to the server. */
  sendNative: (message: string) => void = () => undefined;

  readonly #isOnline: () => boolean;
  readonly #plugins = new Map<string, PluginMethods>();
  readonly #services = new Map<string, (data: never) => void>();

  constructor(platform: PhonePlatform, isOnline: () => boolean) {
    this.platform = platform;
    this.#isOnline = isOnline;
  }

  /** Adds a plugin, or those of its methods that run in the page. */
  addPlugin(name: string, methods: PluginMethods): void {
    this.#plugins.set(name, methods);
  }

  /** Takes what the server asks of the phone's own system. */
  addService(name: SystemService, take: (data: never) => void): void {
    this.#services.set(name, take);
  }

  /** A message of the bridge script: nearly always a plugin call. */
  receive(message: string): void {
    const head = readHead(message);
    // The bridge script of an iPhone copies the page's console here.
    if (!head || head.pluginId === "Console") return;
    this.log.record(head, message);
    const rule = this.log.takeRule(head);
    if (rule) void this.#underRule(rule, head, message);
    else this.#run(head, message);
  }

  /** A result or an event from the server. */
  receiveNative(message: string): void {
    if (!message.startsWith('{"pluginId"')) return void this.#deliver(message);
    const { pluginId, eventName, data }: PluginEvent = JSON.parse(message);
    const service = this.#services.get(pluginId);
    if (service) service(data as never);
    else this.events.notify(pluginId, eventName, data, true);
  }

  async #underRule({ delayMs, hang, fail, ...rule }: CallRule, head: CallHead, message: string): Promise<void> {
    if (delayMs) await new Promise((done) => setTimeout(done, delayMs));
    if (hang) return;
    if (fail) await this.#settle(head, () => Promise.reject(new PluginFailure(fail.message, fail.code, fail.data)), {});
    else if ("result" in rule) await this.#settle(head, () => rule.result, {});
    else this.#run(head, message);
  }

  #run(head: CallHead, message: string): void {
    const { pluginId, methodName } = head;
    const method = this.#plugins.get(pluginId)?.[methodName];
    if (methodName === "addListener") this.events.add(head, JSON.parse(message).options.eventName);
    else if (methodName === "removeListener") this.events.remove(JSON.parse(message).options.callbackId);
    else if (method) void this.#settle(head, method, JSON.parse(message).options);
    else if (pluginId === "CapacitorHttp" && !this.#isOnline()) void this.#settle(head, this.#failOffline, {});
    else this.sendNative(message);
  }

  readonly #failOffline = (): never => {
    if (this.platform === "ios") {
      throw new PluginFailure("The Internet connection appears to be offline.", "NSURLErrorDomain");
    }
    throw new PluginFailure("Unable to resolve host: No address associated with hostname", "UnknownHostException");
  };

  /** As on a phone, a result never comes before the caller's next step. */
  async #settle(head: CallHead, method: PluginMethods[string], options: PluginOptions): Promise<void> {
    await nextTask();
    try {
      this.#deliver(resultText(head, await method(options)));
    } catch (error) {
      this.#deliver(failureText(head, error));
    }
  }

  #deliver(message: string): void {
    window.Capacitor?.fromNative?.(JSON.parse(message));
  }
}

/** The bridge script writes a call's fields in this order. Its options may be very long, and are mostly not needed here. */
const readHead = (message: string): CallHead | null => {
  const found = /^\{"callbackId":"([^"]*)","pluginId":"([^"]*)","methodName":"([^"]*)"/.exec(message);
  return found ? { callbackId: found[1] ?? "", pluginId: found[2] ?? "", methodName: found[3] ?? "" } : null;
};

declare global {
  interface Window {
    Capacitor?: { fromNative?: (result: unknown) => void } & Readonly<Record<string, unknown>>;
  }
}
