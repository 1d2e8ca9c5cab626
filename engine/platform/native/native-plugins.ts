import { type PluginListenerHandle, registerPlugin } from "@capacitor/core";
import type { Unsubscribe } from "#engine/shared/unsubscribe.ts";
import type { Insets, PickedFile, PickerAnchor, SavedFile, TransferredFile } from "../platform.ts";

/** The app's own plugins, as their native sides answer. */
export interface OwnPlugins {
  /** Android: colours the navigation bar. */
  readonly ThemeBridge: {
    setTheme(options: { readonly light: boolean }): Promise<void>;
  };
  /** iOS. Insets are in CSS pixels. */
  readonly SafeAreaBridge: {
    getInsets(): Promise<Partial<Insets>>;
    addListener(event: "insetsChanged", listener: (insets: Partial<Insets>) => void): Promise<PluginListenerHandle>;
  };
  /** Both. */
  readonly ChatBackground: {
    begin(options: { readonly id: string }): Promise<void>;
    end(options: { readonly id: string }): Promise<void>;
  };
  /** iOS. `kind` is "done", "error", "input" or "approval", `volume` 0 to 100. */
  readonly NotificationSoundBridge: {
    play(options: { readonly kind: string; readonly volume: number }): Promise<void>;
  };
  /** Android. */
  readonly UpdateBridge: {
    downloadApk(options: { readonly url: string; readonly expectedSha256: string }): Promise<void>;
    getProgress(): Promise<{ readonly progress: unknown }>;
  };
  /** Android. */
  readonly PushTokenBridge: {
    renew(): Promise<{ readonly token?: string }>;
  };
  /** iOS. */
  readonly PushEnvironment: {
    getEnvironment(): Promise<{ readonly environment: string }>;
  };
  /** Both. `message` is one JSON record. */
  readonly SyncDiagnostics: {
    write(options: { readonly message: string }): Promise<void>;
  };
  /** Both; `save`, `preview` and their progress on Android only. */
  readonly FileDownloadBridge: {
    save(file: TransferredFile): Promise<SavedFile>;
    preview(file: TransferredFile): Promise<SavedFile>;
    openAttachment(options: {
      readonly name: string;
      readonly data: string;
      readonly open: boolean;
    }): Promise<SavedFile>;
    open(options: { readonly uri: string }): Promise<void>;
    addListener(
      event: "progress",
      listener: (event: Readonly<Record<string, unknown>>) => void,
    ): Promise<PluginListenerHandle>;
  };
  /** iOS. */
  readonly AttachmentMediaPicker: {
    pick(options: {
      readonly allowVideo: boolean;
      readonly chinese: boolean;
      readonly anchor?: PickerAnchor;
    }): Promise<{ readonly files: readonly PickedFile[] }>;
  };
  /** iOS. */
  readonly AttachmentFilePicker: {
    pick(options: {
      readonly remoteFiles: boolean;
      readonly pdfOnly: boolean;
    }): Promise<{ readonly files: readonly PickedFile[] }>;
  };
}

/**
 * Registers a plugin of the app; the bridge accepts each name once. Never return a plugin from an async function or await one: it
 * takes the question for a `then` as a call to the native side.
 */
export const ownPlugin = <Name extends keyof OwnPlugins>(name: Name): OwnPlugins[Name] => registerPlugin(name);

/** Waits until the bridge has the listener in place. */
export const toUnsubscribe = async (installed: Promise<PluginListenerHandle>): Promise<Unsubscribe> => {
  const { remove } = await installed;
  return () => void remove().catch(() => undefined);
};
