import { PluginFailure, type PluginMethods } from "../../bridge/plugin-calls.ts";
import type { NotificationPermissionState, PushMessage, ShownNotification } from "../../emulated-phone.ts";
import type { PhoneHost } from "../phone-host.ts";
import type { Surface } from "../surface.ts";
import type { AppLife } from "./app.ts";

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
  host: PhoneHost,
  surface: Surface,
  app: AppLife,
  given: NotificationPermissionState | null,
): Notifications => {
  const entries = new Map<number, Entry>();
  let permission = given;
  let pushIds = -1;

  const permissionNow = (): NotificationPermissionState => permission ?? fromBrowser(Notification.permission);
  const ask = async (): Promise<NotificationPermissionState> => {
    if (permission === "prompt") permission = "granted";
    if (permission === null && Notification.permission === "default") await Notification.requestPermission();
    return permissionNow();
  };

  const show = (notification: ShownNotification, silent: boolean, onTap: () => void): void => {
    const { id, title, body } = notification;
    entries.get(id)?.remove();
    const press = (): void => tap(id);
    const remove =
      Notification.permission === "granted"
        ? showInBrowser(title, { body, silent, tag: String(id) }, press)
        : surface.banner(title, body, press);
    entries.set(id, { notification, onTap, remove });
  };

  const tap = (id: number): void => {
    const entry = entries.get(id);
    if (!entry) return;
    entry.remove();
    entries.delete(id);
    window.focus();
    entry.onTap();
    app.comeBack();
  };

  const removeAll = (ids: readonly number[]): void => {
    for (const id of ids) {
      entries.get(id)?.remove();
      entries.delete(id);
    }
  };

  const schedule = (record: Partial<ShownNotification> & { readonly sound?: string }): void => {
    const { id = 0, title = "", body = "", sound } = record;
    const performed = { actionId: "tap", notification: record };
    show({ ...record, id, title, body }, sound === undefined, () =>
      host.events.notify("LocalNotifications", "localNotificationActionPerformed", performed, true),
    );
  };

  const shared = {
    getDeliveredNotifications: () => ({ notifications: [...entries.values()].map(({ notification }) => notification) }),
    removeDeliveredNotifications: ({ notifications }: Readonly<Record<string, unknown>>) =>
      removeAll(idsOf(notifications)),
    removeAllDeliveredNotifications: () => removeAll([...entries.keys()]),
    ...(host.platform === "android" && channelMethods()),
  };

  host.addPlugin("LocalNotifications", {
    ...shared,
    checkPermissions: () => ({ display: permissionNow() }),
    requestPermissions: async () => ({ display: await ask() }),
    areEnabled: () => ({ value: permissionNow() === "granted" }),
    checkExactNotificationSetting: () => ({ exact_alarm: "granted" }),
    schedule: async ({ notifications }) => {
      const ids = idsOf(notifications);
      if ((await ask()) !== "granted") throw refusal("0005", "Notifications are not enabled on this device.");
      for (const record of notifications as readonly Partial<ShownNotification>[]) schedule(record);
      return { notifications: ids.map((id) => ({ id })) };
    },
    cancel: () => undefined,
    cancelAll: () => undefined,
    getPending: () => ({ notifications: [] }),
  });

  host.addPlugin("PushNotifications", {
    ...shared,
    checkPermissions: () => ({ receive: permissionNow() }),
    requestPermissions: async () => ({ receive: await ask() }),
  });

  return {
    allow: (next) => {
      permission = next;
    },
    shown: () => [...entries.values()].map(({ notification }) => notification),
    tap,
    receivePush: ({ title, body, data }) => {
      if (app.isActive()) {
        host.events.notify("PushNotifications", "pushNotificationReceived", { title, body, data }, true);
        return;
      }
      if (permissionNow() !== "granted") return;
      const id = pushIds--;
      const performed = { actionId: "tap", notification: { id: String(id), data } };
      show({ id, title: title ?? "Mossferry", body: body ?? "", extra: data }, false, () =>
        host.events.notify("PushNotifications", "pushNotificationActionPerformed", performed, true),
      );
    },
  };
};

const showInBrowser = (title: string, options: NotificationOptions, onPress: () => void): (() => void) => {
  const shown = new Notification(title, options);
  shown.onclick = onPress;
  return () => shown.close();
};

/** An iPhone knows no channels. */
const channelMethods = (): PluginMethods => {
  const channels = new Map<string, unknown>();
  return {
    createChannel: (channel) => {
      if (typeof channel.id !== "string") throw refusal("0015", "Channel is missing an identifier.");
      if (typeof channel.name !== "string") throw refusal("0016", "Channel is missing a name.");
      channels.set(channel.id, channel);
    },
    deleteChannel: ({ id }) => void channels.delete(String(id)),
    listChannels: () => ({ channels: [...channels.values()] }),
  };
};

const fromBrowser = (state: NotificationPermission): NotificationPermissionState =>
  state === "default" ? "prompt" : state;

const idsOf = (notifications: unknown): readonly number[] => {
  if (!Array.isArray(notifications)) {
    throw refusal("0001", "Must provide a notifications array as the notifications option.");
  }
  const ids: readonly unknown[] = notifications.map(({ id }) => id);
  if (!ids.every(isInt32)) throw refusal("0009", "The identifier must be a 32-bit integer.");
  return ids;
};

const isInt32 = (value: unknown): value is number => typeof value === "number" && (value | 0) === value;

const refusal = (number: string, message: string): PluginFailure =>
  new PluginFailure(message, `OS-PLUG-LNOT-${number}`);
