/*
 * Emulates a phone's notifications for the app's local and push plugins, shown by the browser
 * where it has granted them and as banners otherwise. Both kinds pass through `show`, which files
 * an entry under its id; `tap` takes the entry out again and runs the callback that reports the
 * action to the app. Both plugins share `permission`: while it is null, the browser's own setting
 * counts. Whether the app is active decides if a push becomes a notification or goes straight to
 * the app as an event.
 */
import { PluginFailure } from "../../bridge/plugin-calls.ts";
import type { NotificationPermissionState, PushMessage, ShownNotification } from "../../emulated-phone.ts";
import type { Overlays } from "../overlays.ts";
import type { PluginBridge } from "../plugin-bridge.ts";
import type { AppLifecycle } from "./app.ts";

export interface Notifications {
  allow(permission: NotificationPermissionState): void;
  shown(): readonly ShownNotification[];
  tap(id: number): void;
  receivePush(message: PushMessage): void;
}

interface Entry {
  readonly notification: ShownNotification;
  readonly onTap: () => void;
  readonly remove: () => void;
}

/** Local notifications and those of the push service lie in one list, and one permission rules both. */
export const installNotifications = (
  bridge: PluginBridge,
  overlays: Overlays,
  app: AppLifecycle,
  given: NotificationPermissionState | null,
): Notifications => {
  const entries = new Map<number, Entry>();
  let permission = given;
  // Push messages take -1, -2 and so on, which keeps them clear of local ids from 0 up.
  let pushIds = -1;

  const permissionNow = (): NotificationPermissionState => permission ?? fromBrowser(Notification.permission);
  // An emulated prompt is granted at once. The browser's real question comes up only when no
  // permission was given and the browser is still undecided.
  const ask = async (): Promise<NotificationPermissionState> => {
    if (permission === "prompt") permission = "granted";
    if (permission === null && Notification.permission === "default") await Notification.requestPermission();
    return permissionNow();
  };

  // Callers have already checked the emulated permission; the browser's own one decides here only
  // where the notification appears. A repeated id takes its predecessor off the screen first.
  const show = (notification: ShownNotification, silent: boolean, onTap: () => void): void => {
    const { id, title, body } = notification;
    entries.get(id)?.remove();
    const onPress = (): void => tap(id);
    const remove =
      Notification.permission === "granted"
        ? showInBrowser(title, { body, silent, tag: String(id) }, onPress)
        : overlays.banner({ title, text: body, onPress });
    entries.set(id, { notification, onTap, remove });
  };

  // The entry goes before its callback runs, so a second tap on the same id finds nothing and
  // returns. The action is reported first, and the app comes back after it.
  const tap = (id: number): void => {
    const entry = entries.get(id);
    if (!entry) return;
    entry.remove();
    entries.delete(id);
    window.focus();
    entry.onTap();
    app.comeBack();
  };
  // An entry stays listed until it is tapped or replaced under the same id.
  const shown = (): readonly ShownNotification[] => [...entries.values()].map(({ notification }) => notification);

  const channels = new Set<string>();
  // On an iPhone with the app open, `silent: true` without `foreground` is dropped, while
  // `foreground: true` is shown whatever `silent` says.
  const schedule = (record: LocalNotification): void => {
    const { channelId, foreground, silent, sound } = record;
    // Android drops what names a channel that nobody has created. An iPhone keeps quiet notifications from an open app.
    const isDropped =
      bridge.platform === "android"
        ? channelId !== undefined && !channels.has(channelId)
        : app.isActive() && !(foreground ?? !silent);
    if (isDropped) return;
    const performed = { actionId: "tap", notification: record };
    show(record, sound === undefined, () =>
      bridge.events.notify("LocalNotifications", "localNotificationActionPerformed", performed, true),
    );
  };

  bridge.addPlugin("LocalNotifications", {
    checkPermissions: () => ({ display: permissionNow() }),
    requestPermissions: async () => ({ display: await ask() }),
    createChannel: ({ id }) => void channels.add(String(id)),
    schedule: async ({ notifications }) => {
      // The whole list is checked before permission is asked or anything is shown, so one bad id
      // refuses all the records.
      const records = notificationList(notifications);
      if ((await ask()) !== "granted") throw refusal("0005", "Notifications are not enabled on this device.");
      for (const record of records) schedule(record);
      return { notifications: records.map(({ id }) => ({ id })) };
    },
    getDeliveredNotifications: () => ({ notifications: shown() }),
  });

  bridge.addPlugin("PushNotifications", {
    checkPermissions: () => ({ receive: permissionNow() }),
    requestPermissions: async () => ({ receive: await ask() }),
  });

  const receivePush = ({ title, body, silent = false, data }: PushMessage): void => {
    // An open app gets the message as an event, whatever the permission is.
    if (app.isActive()) {
      bridge.events.notify("PushNotifications", "pushNotificationReceived", { title, body, data }, true);
      return;
    }
    if (permissionNow() !== "granted") return;
    const id = pushIds--;
    // The app sees a text id here, while the entry itself is filed under the negative number.
    const performed = { actionId: "tap", notification: { id: `0:${crypto.randomUUID()}`, data } };
    show({ id, title: title ?? "Mossferry", body: body ?? "", extra: data }, silent, () =>
      bridge.events.notify("PushNotifications", "pushNotificationActionPerformed", performed, true),
    );
  };
  bridge.addService("PushService", receivePush);

  return {
    allow: (next) => {
      permission = next;
    },
    shown,
    tap,
    receivePush,
  };
};

/** What the phone heeds of a notification that the app raises. */
interface LocalNotification extends ShownNotification {
  readonly sound?: string;
  readonly silent?: boolean;
  readonly foreground?: boolean;
}

const showInBrowser = (title: string, options: NotificationOptions, onPress: () => void): (() => void) => {
  const shown = new Notification(title, options);
  shown.onclick = onPress;
  return () => shown.close();
};

const fromBrowser = (state: NotificationPermission): NotificationPermissionState =>
  state === "default" ? "prompt" : state;

const notificationList = (notifications: unknown): readonly LocalNotification[] => {
  if (!Array.isArray(notifications)) {
    throw refusal("0001", "Must provide a notifications array as the notifications option.");
  }
  if (!notifications.every(({ id }) => isInt32(id))) {
    throw refusal("0009", "The identifier must be a 32-bit integer.");
  }
  return notifications;
};

/**
 * `| 0` wraps to 32 bits, so 2147483648 becomes -2147483648 and fails the comparison, as do 1.5
 * and NaN.
 */
const isInt32 = (value: unknown): boolean => typeof value === "number" && (value | 0) === value;

const refusal = (number: string, message: string): PluginFailure =>
  new PluginFailure(message, `OS-PLUG-LNOT-${number}`);
