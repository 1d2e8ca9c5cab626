import type { Unsubscribe } from "#engine/shared/unsubscribe.ts";
import type { LocalNotificationDriver, PushDriver } from "./notification-drivers.ts";
import type { SecureStore } from "./secure-store.ts";
import type { SqliteConnection } from "./sqlite-connection.ts";

/**
 * Everything a phone can do for the app. A group is null where the platform lacks it, so that callers ask for the
 * ability and never for the platform's name. Plain objects throughout: a bridge plugin answers to every property name,
 * `then` included, and must not leave `engine/platform`.
 */
export interface Platform {
  readonly name: "ios" | "android" | "web";
  readonly native: boolean;
  readonly http: WebViewHttp;
  readonly app: AppLifecycle | null;
  /** Opens an address in the system browser, or in a new tab without opener; false when a browser blocked the tab. */
  openExternalUrl(url: string): Promise<boolean>;
  readonly overlay: Overlay;
  readonly bars: SystemBars | null;
  /** iOS only; elsewhere the page's styles know the insets by themselves. */
  readonly safeArea: SafeArea | null;
  readonly haptics: { lightImpact(): Promise<void> } | null;
  /** Never null: a plain browser keeps a map in memory, lost at reload. */
  readonly secureStore: SecureStore;
  /** Opens a database, once for each name; null in a plain browser, where an object database serves. */
  readonly openSqlite: ((name: string) => Promise<SqliteConnection>) | null;
  readonly localNotifications: LocalNotificationDriver | null;
  readonly push: PushDriver | null;
  readonly playSound: ((kind: string, volume: number) => Promise<void>) | null;
  /** While a lease is open, the phone lets the app work on in the background. */
  readonly chatBackground: { begin(id: string): Promise<void>; end(id: string): Promise<void> } | null;
  readonly updates: UpdateDriver | null;
  readonly files: FileDriver | null;
  readonly pickers: FilePickers | null;
  /** Hands one record to the native diagnostics sink; failures are ignored. */
  readonly writeDiagnostic: ((message: string) => void) | null;
}

/** On a phone the global fetch goes through the bridge's native HTTP; the web view's own objects stay beside it. */
export interface WebViewHttp {
  readonly webViewFetch: typeof fetch | null;
  readonly webViewXhr: typeof XMLHttpRequest | null;
  /** The address behind one that the bridge made up to carry a request, or null for any other address. */
  interceptedTarget(url: URL): string | null;
}

export interface AppLifecycle {
  isActive(): Promise<boolean>;
  launchUrl(): Promise<string | null>;
  version(): Promise<string>;
  minimize(): Promise<void>;
  /** Android only: null where there is no back button. */
  readonly onBackButton: ((listener: () => void) => Promise<Unsubscribe>) | null;
  onUrlOpen(listener: (url: string) => void): Promise<Unsubscribe>;
  onActiveChange(listener: (active: boolean) => void): Promise<Unsubscribe>;
}

/** The system browser's view over the page. */
export interface Overlay {
  readonly covered: boolean;
  close(): Promise<void>;
}

type SetBarTheme = (theme: "light" | "dark") => Promise<void>;

export interface SystemBars {
  readonly setStatusBarTheme: SetBarTheme;
  /** iOS only. */
  readonly setKeyboardTheme: SetBarTheme | null;
  /** Android only. */
  readonly setNavigationBarTheme: SetBarTheme | null;
}

export interface Insets {
  readonly top: number;
  readonly right: number;
  readonly bottom: number;
  readonly left: number;
}

export interface SafeArea {
  getInsets(): Promise<Partial<Insets>>;
  onInsetsChanged(listener: (insets: Partial<Insets>) => void): Promise<Unsubscribe>;
}

export interface UpdateDriver {
  downloadApk(request: { readonly url: string; readonly expectedSha256: string }): Promise<void>;
  /** The native side's progress record as it came; the caller reads its fields. */
  progress(): Promise<unknown>;
}

export interface TransferredFile {
  readonly requestId: string;
  readonly url: string;
  readonly name: string;
  readonly size: number;
  readonly sha256: string;
}

export interface SavedFile {
  readonly saved?: boolean;
  readonly uri?: string;
}

export interface FileDriver {
  /** The largest file that `openAttachment` takes, where the phone itself sets a limit. */
  readonly maxOpenedBytes?: number;
  /** `save`, `preview` and their progress exist on Android only. */
  readonly transfers: {
    save(file: TransferredFile): Promise<SavedFile>;
    preview(file: TransferredFile): Promise<SavedFile>;
    onProgress(listener: (event: Readonly<Record<string, unknown>>) => void): Promise<Unsubscribe>;
  } | null;
  openAttachment(file: { readonly name: string; readonly data: string; readonly open: boolean }): Promise<SavedFile>;
  open(file: { readonly uri: string }): Promise<void>;
}

export interface PickedFile {
  readonly name: string;
  readonly type: string;
  /** The bytes in Base64. */
  readonly data: string;
}

export interface PickerAnchor {
  readonly x: number;
  readonly y: number;
  readonly width: number;
  readonly height: number;
  readonly viewportWidth: number;
}

/** iOS only; elsewhere a hidden file input serves. */
export interface FilePickers {
  media(request: {
    readonly allowVideo: boolean;
    readonly chinese: boolean;
    readonly anchor?: PickerAnchor;
  }): Promise<readonly PickedFile[]>;
  files(request: { readonly remoteFiles: boolean; readonly pdfOnly: boolean }): Promise<readonly PickedFile[]>;
}
