import {
  answerText,
  type CallHead,
  failureText,
  type PhonePlatform,
  type PluginEvent,
  PluginFailure,
  type PluginMethods,
  type PluginOptions,
} from "../bridge/plugin-calls.ts";
import type { CallRule, PushMessage } from "../emulated-phone.ts";
import { CallBook } from "./call-book.ts";
import type { NativePort } from "./native-port.ts";
import { PluginEvents } from "./plugin-events.ts";

/**
 * Stands where the public bridge script expects the native side. Plugins that need the browser answer here, all others
 * on the server.
 */
export class PhoneHost {
  readonly platform: PhonePlatform;
  readonly events = new PluginEvents((message) => this.#deliver(message));
  readonly book = new CallBook();
  /** Takes what the push service sends to this phone. */
  onPush: (message: PushMessage) => void = () => undefined;

  readonly #isOnline: () => boolean;
  readonly #plugins = new Map<string, PluginMethods>();
  readonly #ownCalls = new Map<string, PromiseWithResolvers<unknown>>();
  #ownCallCount = 0;
  #port: NativePort | null = null;

  constructor(platform: PhonePlatform, isOnline: () => boolean) {
    this.platform = platform;
    this.#isOnline = isOnline;
  }

  connect(port: NativePort): void {
    this.#port = port;
  }

  /** Adds methods that answer in the page. The same plugin may have others on the server. */
  addPlugin(name: string, methods: PluginMethods): void {
    this.#plugins.set(name, { ...this.#plugins.get(name), ...methods });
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
    if (message.startsWith('{"pluginId"')) {
      const { pluginId, eventName, data }: PluginEvent = JSON.parse(message);
      if (pluginId === "PushService") this.onPush(data as PushMessage);
      else this.events.notify(pluginId, eventName, data, true);
    } else if (message.startsWith('{"save":false,"callbackId":"phone:')) {
      const { callbackId, success, data, error } = JSON.parse(message);
      const call = this.#ownCalls.get(callbackId);
      this.#ownCalls.delete(callbackId);
      if (success) call?.resolve(data);
      else call?.reject(new PluginFailure(error.message, error.code, error.data));
    } else {
      this.#deliver(message);
    }
  }

  /** A call of the phone's own, answered on the server. */
  callNative(pluginId: string, methodName: string, options: PluginOptions): Promise<unknown> {
    this.#ownCallCount += 1;
    const callbackId = `phone:${this.#ownCallCount}`;
    const call = Promise.withResolvers<unknown>();
    this.#ownCalls.set(callbackId, call);
    this.#port?.send(callbackId, JSON.stringify({ callbackId, pluginId, methodName, options }));
    return call.promise;
  }

  async #underRule({ delayMs, hang, fail, ...rule }: CallRule, head: CallHead, message: string): Promise<void> {
    if (delayMs) await new Promise((done) => setTimeout(done, delayMs));
    if (hang) return;
    if (fail) await this.#answer(head, () => Promise.reject(new PluginFailure(fail.message, fail.code, fail.data)), {});
    else if ("answer" in rule) await this.#answer(head, () => rule.answer, {});
    else this.#run(head, message);
  }

  #run(head: CallHead, message: string): void {
    const { pluginId, methodName, callbackId } = head;
    if (methodName === "addListener") this.events.add(head, JSON.parse(message).options.eventName);
    else if (methodName === "removeListener") this.events.remove(JSON.parse(message).options.callbackId);
    else {
      const method = this.#methodHere(pluginId, methodName);
      if (method) void this.#answer(head, method, JSON.parse(message).options);
      else this.#port?.send(callbackId, message);
    }
  }

  #methodHere(pluginId: string, methodName: string): PluginMethods[string] | undefined {
    if (methodName === "removeAllListeners") return () => this.events.removeAll(pluginId);
    if (pluginId === "CapacitorHttp" && !this.#isOnline()) {
      const failure =
        this.platform === "android"
          ? new PluginFailure("Unable to resolve host: No address associated with hostname", "UnknownHostException")
          : new PluginFailure("The Internet connection appears to be offline.", "NSURLErrorDomain");
      return () => Promise.reject(failure);
    }
    return this.#plugins.get(pluginId)?.[methodName];
  }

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
    if (this.platform === "android") window.androidBridge?.onmessage?.({ data: message });
    else window.Capacitor?.fromNative?.(JSON.parse(message));
  }
}

/** Browsers make nested timers wait; a message to oneself comes at once. */
const nextTask = (): Promise<void> => {
  const { port1, port2 } = new MessageChannel();
  const { promise, resolve } = Promise.withResolvers<void>();
  port1.onmessage = () => {
    port1.close();
    resolve();
  };
  port2.postMessage(null);
  return promise;
};

/** The bridge script writes a call's fields in this order. Its options may be very long, and are mostly not needed here. */
const readHead = (message: string): CallHead | null => {
  const found = /^\{"callbackId":"([^"]*)","pluginId":"([^"]*)","methodName":"([^"]*)"/.exec(message);
  return found ? { callbackId: found[1] ?? "", pluginId: found[2] ?? "", methodName: found[3] ?? "" } : null;
};

declare global {
  interface Window {
    androidBridge?: { postMessage(message: string): void; onmessage?: (event: { readonly data: string }) => void };
    Capacitor?: { fromNative?: (answer: unknown) => void } & Readonly<Record<string, unknown>>;
  }
}
