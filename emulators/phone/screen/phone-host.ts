import { nextTask } from "#engine/shared/async.ts";
import {
  answerText,
  type CallHead,
  failureText,
  type PhonePlatform,
  type PluginEvent,
  PluginFailure,
  type PluginMethods,
  type PluginOptions,
  type SystemService,
} from "../bridge/plugin-calls.ts";
import type { CallRule } from "../emulated-phone.ts";
import { CallBook } from "./call-book.ts";
import { PluginEvents } from "./plugin-events.ts";

/**
 * Stands where the public bridge script expects the native side. Plugins that need the browser answer here, all others
 * on the server.
 */
export class PhoneHost {
  readonly platform: PhonePlatform;
  readonly book = new CallBook();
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

  /** Adds a plugin, or those of its methods that answer in the page. */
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
    this.book.record(head, message);
    const rule = this.book.takeRule(head);
    if (rule) void this.#underRule(rule, head, message);
    else this.#run(head, message);
  }

  /** An answer or an event from the server. */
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
    if (fail) await this.#answer(head, () => Promise.reject(new PluginFailure(fail.message, fail.code, fail.data)), {});
    else if ("answer" in rule) await this.#answer(head, () => rule.answer, {});
    else this.#run(head, message);
  }

  #run(head: CallHead, message: string): void {
    const { pluginId, methodName } = head;
    const method = this.#plugins.get(pluginId)?.[methodName];
    if (methodName === "addListener") this.events.add(head, JSON.parse(message).options.eventName);
    else if (methodName === "removeListener") this.events.remove(JSON.parse(message).options.callbackId);
    else if (method) void this.#answer(head, method, JSON.parse(message).options);
    else if (pluginId === "CapacitorHttp" && !this.#isOnline()) void this.#answer(head, this.#failOffline, {});
    else this.sendNative(message);
  }

  readonly #failOffline = (): never => {
    if (this.platform === "ios") {
      throw new PluginFailure("The Internet connection appears to be offline.", "NSURLErrorDomain");
    }
    throw new PluginFailure("Unable to resolve host: No address associated with hostname", "UnknownHostException");
  };

  /** As on a phone, an answer never comes before the caller's next step. */
  async #answer(head: CallHead, method: PluginMethods[string], options: PluginOptions): Promise<void> {
    await nextTask();
    try {
      this.#deliver(answerText(head, await method(options)));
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
    Capacitor?: { fromNative?: (answer: unknown) => void } & Readonly<Record<string, unknown>>;
  }
}
