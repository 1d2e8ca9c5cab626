/*
 * Keeps the plugin calls for tests to read back, and hands out the rules that change how matching
 * calls end. PluginBridge records a call before it takes a rule, so calls under a rule are listed
 * too.
 */
import type { CallHead, PluginCall } from "../bridge/plugin-calls.ts";
import type { CallRule } from "../emulated-phone.ts";

const longestRecord = 4_000;
const keptRecords = 10_000;

/** What the app has called, and what tests want to happen to its calls. */
export class CallLog {
  #calls: (CallHead & { readonly message: string })[] = [];
  #rules: { readonly rule: CallRule; left: number }[] = [];

  record(head: CallHead, message: string): void {
    // An overlong message is kept as empty text, and calls() then gives its options as {}.
    this.#calls.push({ ...head, message: message.length > longestRecord ? "" : message });
    // Call 10,001 cuts the list to the newest 5,000.
    if (this.#calls.length > keptRecords) this.#calls = this.#calls.slice(-keptRecords / 2);
  }

  calls(plugin?: string, method?: string): readonly PluginCall[] {
    return this.#calls
      .filter(({ pluginId, methodName }) => (plugin ?? pluginId) === pluginId && (method ?? methodName) === methodName)
      .map(({ message, ...head }) => ({ ...head, options: message ? JSON.parse(message).options : {} }));
  }

  addRule(rule: CallRule): void {
    this.#rules.push({ rule, left: rule.times ?? Number.POSITIVE_INFINITY });
  }

  clearRules(): void {
    this.#rules = [];
  }

  /** The rule for this call, used up by one. */
  takeRule({ pluginId, methodName }: CallHead): CallRule | undefined {
    // The earliest added rule with uses left wins; without a method it fits the whole plugin.
    const entry = this.#rules.find(
      ({ rule, left }) => left > 0 && rule.plugin === pluginId && (rule.method ?? methodName) === methodName,
    );
    if (entry) entry.left -= 1;
    return entry?.rule;
  }
}
