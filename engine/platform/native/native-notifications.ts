import { LocalNotifications } from "@capacitor/local-notifications";
import { PushNotifications } from "@capacitor/push-notifications";
import type { LocalNotificationDriver, PushDriver } from "../notification-drivers.ts";
import { listening, ownPlugin } from "./native-plugins.ts";

export const localNotificationDriver = (platform: "ios" | "android"): LocalNotificationDriver => ({
  permission: async () => (await LocalNotifications.checkPermissions()).display,
  requestPermission: async () => (await LocalNotifications.requestPermissions()).display,
  createChannel: platform === "android" ? (channel) => LocalNotifications.createChannel(channel) : null,
  schedule: async (notification) => {
    await LocalNotifications.schedule({ notifications: [notification] });
  },
  deliveredIds: async () => {
    const { notifications } = await LocalNotifications.getDeliveredNotifications();
    return notifications.map(({ id }) => id);
  },
  onAction: (listener) =>
    listening(
      LocalNotifications.addListener("localNotificationActionPerformed", ({ actionId, notification }) =>
        listener({ actionId, extra: notification.extra }),
      ),
    ),
});

export const pushDriver = (platform: "ios" | "android"): PushDriver => ({
  permission: async () => (await PushNotifications.checkPermissions()).receive,
  requestPermission: async () => (await PushNotifications.requestPermissions()).receive,
  register: () => PushNotifications.register(),
  unregister: () => PushNotifications.unregister(),
  listen: async (listeners) => {
    const removers = await Promise.all([
      listening(PushNotifications.addListener("registration", ({ value }) => listeners.token(value))),
      listening(PushNotifications.addListener("registrationError", () => listeners.registrationFailed())),
      listening(PushNotifications.addListener("pushNotificationReceived", ({ data }) => listeners.received(data))),
      listening(
        PushNotifications.addListener("pushNotificationActionPerformed", ({ notification }) =>
          listeners.tapped(notification.data),
        ),
      ),
    ]);
    return () => {
      for (const remove of removers) remove();
    };
  },
  renewToken: platform === "android" ? tokenRenewal() : null,
  environment: platform === "ios" ? environmentReader() : null,
});

const tokenRenewal = (): PushDriver["renewToken"] => {
  const bridge = ownPlugin("PushTokenBridge");
  return async () => (await bridge.renew()).token ?? null;
};

const environmentReader = (): PushDriver["environment"] => {
  const bridge = ownPlugin("PushEnvironment");
  return async () => (await bridge.getEnvironment()).environment;
};
