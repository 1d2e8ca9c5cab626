/** What the bridge script of the public packages sends to a phone's native side, and what it expects back. */
export interface PluginCall extends CallHead {
  readonly options: PluginOptions;
}

export interface CallHead {
  /** "-1" when nobody waits for the result. */
  readonly callbackId: string;
  readonly pluginId: string;
  readonly methodName: string;
}

export type PluginOptions = Readonly<Record<string, unknown>>;

/** Parts of the phone's system that the server turns to, in place of a plugin. */
export type SystemService = "PushService" | "FileViewer";

export interface PluginEvent {
  readonly pluginId: string;
  readonly eventName: string;
  readonly data: unknown;
}

/** The server ends a page's connection with this code when another page shows the phone from now on. */
export const takenOverCode = 4001;

/** From these lengths on text takes another way. Browsers are slow to send it over a web socket, less so to receive it. */
export const longCall = 100_000;
export const longResult = 1_000_000;

/** A plugin's methods by name; each may return at once or later. */
export type PluginMethods = Readonly<Record<string, (options: PluginOptions) => unknown>>;

export type PhonePlatform = "android" | "ios";

/** The way a plugin refuses a call: the app sees message, code and data on the error. */
export class PluginFailure extends Error {
  readonly code: string | undefined;
  readonly data: unknown;

  constructor(message: string, code?: string, data?: unknown) {
    super(message);
    this.code = code;
    this.data = data;
  }
}

export const unimplemented = (): PluginFailure => new PluginFailure("not implemented", "UNIMPLEMENTED");

/** The result of a call, as text for the bridge script. */
export const resultText = (call: CallHead, data: unknown): string =>
  JSON.stringify({ save: false, ...addressOf(call), success: true, data });

export const failureText = (call: CallHead, error: unknown): string => {
  const { code, data } = error instanceof PluginFailure ? error : {};
  const message = error instanceof Error ? error.message : String(error);
  return JSON.stringify({ save: false, ...addressOf(call), success: false, error: { message, code, data } });
};

const addressOf = ({ callbackId, pluginId, methodName }: CallHead) => ({
  callbackId,
  pluginId,
  methodName,
});

/** The text given under this name; the plugin refuses the call without it. */
export const requiredText = (options: PluginOptions, name: string, otherwise: string): string => {
  const value = options[name];
  if (typeof value !== "string") throw new PluginFailure(otherwise);
  return value;
};
