/*
 * Fits Capacitor's local and push notification plugins to the app's driver interfaces, so that
 * callers see plain values and unsubscribe functions instead of the plugins' wrapped answers. Each
 * factory takes the platform's name and sets to null what the other system alone can do. The push
 * driver also registers the app's own bridges while it is being built, so it must be built once
 * for each start of the app.
 */
import { LocalNotifications } from "@capacitor/local-notifications";
import { PushNotifications } from "@capacitor/push-notifications";
import type { LocalNotificationDriver, PushDriver } from "../notification-drivers.ts";
import { ownPlugin, toUnsubscribe } from "./native-plugins.ts";

export const localNotificationDriver = (platform: "ios" | "android"): LocalNotificationDriver => ({
  permission: async () => (await LocalNotifications.checkPermissions()).display,
  requestPermission: async () => (await LocalNotifications.requestPermissions()).display,
  createChannel: platform === "android" ? (channel) => LocalNotifications.createChannel(channel) : null,
  schedule: async (notification) => {
    // The plugin takes a list, so a single notification goes in wrapped.
    await LocalNotifications.schedule({ notifications: [notification] });
  },
  deliveredIds: async () => {
    const { notifications } = await LocalNotifications.getDeliveredNotifications();
    return notifications.map(({ id }) => id);
  },
  onAction: (listener) =>
    toUnsubscribe(
      LocalNotifications.addListener("localNotificationActionPerformed", ({ actionId, notification }) =>
        listener({ id: notification.id, actionId, extra: notification.extra }),
      ),
    ),
});

export const pushDriver = (platform: "ios" | "android"): PushDriver => ({
  permission: async () => (await PushNotifications.checkPermissions()).receive,
  requestPermission: async () => (await PushNotifications.requestPermissions()).receive,
  register: () => PushNotifications.register(),
  subscribe: async (listeners) => {
    // Waiting for all four means that a caller who registers after this resolves cannot miss the
    // token or the failure. A tap carries the notification's id on Android and null on iOS.
    const removers = await Promise.all([
      toUnsubscribe(PushNotifications.addListener("registration", ({ value }) => listeners.token(value))),
      toUnsubscribe(PushNotifications.addListener("registrationError", () => listeners.registrationFailed())),
      toUnsubscribe(PushNotifications.addListener("pushNotificationReceived", ({ data }) => listeners.received(data))),
      toUnsubscribe(
        PushNotifications.addListener("pushNotificationActionPerformed", ({ notification }) =>
          listeners.tapped(notification.data, platform === "android" ? notification.id : null),
        ),
      ),
    ]);
    // Returns at once: each remover starts its removal without waiting and swallows a failure.
    return () => {
      for (const remove of removers) remove();
    };
  },
  renewToken: platform === "android" ? tokenRenewal() : null,
  environment: platform === "ios" ? environmentReader() : null,
});

/**
 * The bridge is registered here, once, and not at each renewal. An answer without a token becomes
 * null.
 */
const tokenRenewal = (): PushDriver["renewToken"] => {
  const bridge = ownPlugin("PushTokenBridge");
  return async () => (await bridge.renew()).token ?? null;
};

/**
 * Registered while the driver is built, as above; only the text inside the answer is handed on.
 */
const environmentReader = (): PushDriver["environment"] => {
  const bridge = ownPlugin("PushEnvironment");
  return async () => (await bridge.getEnvironment()).environment;
};
