import "fake-indexeddb/auto";
import { randomUUID } from "node:crypto";
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { vi } from "vitest";
import { openTestDatabases } from "#emulators/phone/testing/open-sqlite.ts";
import { createBrowserPlatform } from "#engine/platform/browser-platform.ts";
import type {
  LocalNotificationDriver,
  NotificationAction,
  PushDriver,
  PushListeners,
  SystemNotification,
} from "#engine/platform/notification-drivers.ts";
import { createMemorySecureStore } from "#engine/platform/secure-store.ts";
import { onWindowEvent } from "#engine/shared/window-events.ts";
import type { Person, World } from "../../testing/open-world.ts";
import type { WorkspaceManager } from "../workspace-manager.ts";

/**
 * A phone with the whole app on it but its interface, whose place the test takes with `api`. The app can be closed at any
 * moment; databases, secure storage and notifications outlive it. Repeating timers stand still until the test moves them.
 */
export class TestPhone {
  secureStore = createMemorySecureStore();
  /** Asked at every call of the secure storage. */
  secureStoreFails = (): boolean => false;
  /** Names of databases that cannot be opened now. */
  readonly lockedDatabases = new Set<string>();
  /** Those that lie on the phone, by id. */
  readonly notifications = new Map<number, SystemNotification>();
  /** Whether the phone has a push service. The backend then sends what the app would tell in the background. */
  hasPush = false;
  /** Under which the backend's pushes reach the phone; null where the push service gives out none. */
  pushToken: string | null = randomUUID();
  /** Whether the owner lets notifications be shown; null while the phone's question stands unanswered. */
  allowsNotifications: true | null = true;
  /** What the interface was told of accounts since the app was started. */
  readonly heard: string[] = [];

  readonly #world: World;
  #folder = newFolder();
  #localStorage = memoryStorage();
  #closing = new AbortController();
  #manager: WorkspaceManager | null = null;
  #openedPage = "";
  #taps = new Set<(action: NotificationAction) => void>();
  #pushListeners = new Set<PushListeners>();

  constructor(world: World) {
    this.#world = world;
  }

  async start(): Promise<void> {
    this.close();
    this.#closing = new AbortController();
    const { signal } = this.#closing;
    const databases = openTestDatabases(this.#folder);
    signal.addEventListener("abort", databases.close);

    const { send } = untilClosed(signal, {
      send: (input: RequestInfo | URL, init?: RequestInit) => {
        const request = new Request(input, init);
        return this.#world.network.fetch(request, { signal: AbortSignal.any([request.signal, signal]) });
      },
    });
    installPage(send, this.#localStorage);
    this.#hearAccounts();
    // The theme looks at the page as soon as it is loaded.
    const { createWorkspaceManager } = await import("../workspace-manager.ts");
    const manager = await createWorkspaceManager({
      ...createBrowserPlatform(),
      name: "android",
      native: true,
      http: { webViewFetch: send, webViewXhr: null, interceptedTarget: () => null },
      secureStore: untilClosed(
        signal,
        wrapMethods(this.secureStore, (call) =>
          this.secureStoreFails() ? Promise.reject(new Error("locked")) : call(),
        ),
      ),
      openSqlite: async (name) => {
        if (this.lockedDatabases.has(name)) throw new Error(`${name} is locked`);
        return untilClosed(signal, await databases.open(name));
      },
      openExternalUrl: async (url) => {
        this.#openedPage = url;
        return true;
      },
      localNotifications: this.#notificationDriver(),
      push: this.hasPush ? this.#pushDriver() : null,
      writeDiagnostic: () => undefined,
    });
    this.#manager = manager;
    manager.startOtherAccounts();
    api.events.onAuthResult(({ message }) => this.heard.push(message));
  }

  /** As the system does it: at once, and whatever is at work ends where it is. */
  close(): void {
    this.#closing.abort();
    this.#taps = new Set();
    this.#pushListeners = new Set();
    vi.clearAllTimers();
  }

  /** The app is deleted and installed anew. Phones keep the secure storage. */
  reinstall(): void {
    this.remove();
    this.#folder = newFolder();
    this.#localStorage = memoryStorage();
  }

  remove(): void {
    this.close();
    rmSync(this.#folder, { recursive: true });
  }

  /** Through the browser. Returns the link that leads back into the app, unless that was closed meanwhile. */
  async signIn(person: Pick<Person, "id">, mode?: "add-account"): Promise<string> {
    const { signal } = this.#closing;
    await api.auth.startBrowserLogin(false, "en", mode);
    const choice = new URLSearchParams({ account: person.id });
    const answer = await this.#world.network.fetch(this.#openedPage, { method: "POST", body: choice });
    const link = answer.headers.get("location") ?? "";
    if (!signal.aborted) await this.openLink(link);
    return link;
  }

  async openLink(link: string): Promise<void> {
    await this.#manager?.handleAppUrl(link);
  }

  setActive(active: boolean): void {
    this.#manager?.setAppActive(active);
  }

  /** Each notification has an id of its own. */
  tap({ id, extra }: Pick<SystemNotification, "id" | "extra">): void {
    for (const tell of this.#taps) tell({ id, actionId: "tap", extra });
  }

  /** A message of the push service, while the app is open or by a tap on it. */
  push(data: unknown, how: "received" | "tapped" = "received", messageId: string = randomUUID()): void {
    for (const listeners of this.#pushListeners) listeners[how](data, messageId);
  }

  #pushDriver(): PushDriver {
    const all = this.#pushListeners;
    return {
      permission: async () => (this.allowsNotifications ? "granted" : "prompt"),
      requestPermission: () => new Promise(() => undefined),
      register: async () => {
        for (const { token, registrationFailed } of all) this.pushToken ? token(this.pushToken) : registrationFailed();
      },
      subscribe: async (listeners) => {
        all.add(listeners);
        return () => all.delete(listeners);
      },
      renewToken: null,
      environment: null,
    };
  }

  #notificationDriver(): LocalNotificationDriver {
    const taps = this.#taps;
    return {
      permission: async () => "granted",
      requestPermission: async () => "granted",
      createChannel: null,
      schedule: async (notification) => void this.notifications.set(notification.id, notification),
      deliveredIds: async () => [...this.notifications.keys()],
      onAction: async (listener) => {
        taps.add(listener);
        return () => taps.delete(listener);
      },
    };
  }

  #hearAccounts(): void {
    this.heard.length = 0;
    onWindowEvent("mossferry:workspace-changing", () => this.heard.push("changing"));
    onWindowEvent("mossferry:workspace-ready", () => this.heard.push("ready"));
  }
}

const newFolder = (): string => mkdtempSync(join(tmpdir(), "mossferry-app-"));

/** The same methods, which never answer once the app is closed. */
const untilClosed = <Methods extends object>(signal: AbortSignal, methods: Methods): Methods =>
  wrapMethods(
    methods,
    (call) =>
      new Promise((resolve, reject) => {
        if (signal.aborted) return;
        call().then(
          (result) => signal.aborted || resolve(result),
          (error) => signal.aborted || reject(error),
        );
      }),
  );

const wrapMethods = <Methods extends object>(
  methods: Methods,
  around: (call: () => Promise<unknown>) => Promise<unknown>,
): Methods =>
  Object.fromEntries(
    Object.entries(methods).map(([name, method]) => [name, (...values: unknown[]) => around(() => method(...values))]),
  ) as Methods;

/** What the engine knows of its page. Nobody looks at it, so that answers come as fast as they are written. */
const installPage = (send: typeof fetch, localStorage: PageStorage): void => {
  vi.useFakeTimers({ toFake: ["setInterval", "clearInterval"] });
  const root = { dataset: {}, style: {}, lang: "" };
  vi.stubGlobal("window", new EventTarget());
  vi.stubGlobal(
    "document",
    Object.assign(new EventTarget(), { hidden: true, documentElement: root, querySelector: () => null }),
  );
  vi.stubGlobal("matchMedia", () => Object.assign(new EventTarget(), { matches: true }));
  vi.stubGlobal("localStorage", localStorage);
  vi.stubGlobal("fetch", send);
};

type PageStorage = Pick<Storage, "getItem" | "setItem" | "removeItem">;

const memoryStorage = (): PageStorage => {
  const texts = new Map<string, string>();
  return {
    getItem: (key) => texts.get(key) ?? null,
    setItem: (key, text) => void texts.set(key, text),
    removeItem: (key) => void texts.delete(key),
  };
};
