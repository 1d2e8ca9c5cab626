import type { Unsubscribe } from "#engine/shared/unsubscribe.ts";
export type NotificationPermission = "prompt" | "prompt-with-rationale" | "granted" | "denied";

export interface SystemNotification {
  readonly id: number;
  readonly title: string;
  readonly body: string;
  readonly extra: unknown;
  readonly channelId: string;
  readonly sound?: string;
  readonly silent: boolean;
  /** Shown even while the app is in the foreground. */
  readonly foreground?: boolean;
  /** Heeded by iPhones: joins the list without lighting up the screen. */
  readonly interruptionLevel?: "passive";
  readonly autoCancel: boolean;
  readonly isExactNotification: boolean;
}

export interface NotificationChannel {
  readonly id: string;
  readonly name: string;
  readonly importance: 2 | 4;
  readonly vibration: boolean;
  readonly sound?: string;
}

/** Notifications that the app itself raises on this phone. */
export interface LocalNotificationDriver {
  permission(): Promise<NotificationPermission>;
  requestPermission(): Promise<NotificationPermission>;
  /** Null where the system knows no channels. */
  readonly createChannel: ((channel: NotificationChannel) => Promise<void>) | null;
  /** A notification with the id of an earlier one replaces it. */
  schedule(notification: SystemNotification): Promise<void>;
  /** The ids of the notifications that are still on show. */
  deliveredIds(): Promise<readonly number[]>;
  /** `actionId` is "tap" for a tap on the notification itself; `extra` comes back as it was scheduled. */
  onAction(listener: (action: NotificationAction) => void): Promise<Unsubscribe>;
}

export interface NotificationAction {
  /** Of the notification. */
  readonly id: number;
  readonly actionId: string;
  readonly extra: unknown;
}

/** Notifications that the backend sends through the phone's push service. */
export interface PushDriver {
  permission(): Promise<NotificationPermission>;
  requestPermission(): Promise<NotificationPermission>;
  /** Asks for a device token, which arrives at the listener. */
  register(): Promise<void>;
  /** Resolves when all four are installed. */
  subscribe(listeners: PushListeners): Promise<Unsubscribe>;
  /** Android only: gives up the present device token for a new one; null when none came. */
  readonly renewToken: (() => Promise<string | null>) | null;
  /** iOS only: which of Apple's push environments this build belongs to, "development" or "production". */
  readonly environment: (() => Promise<string>) | null;
}

export interface PushListeners {
  token(token: string): void;
  registrationFailed(): void;
  received(data: unknown): void;
  /** `messageId` is never used twice; null where the system tells of a tap only once. */
  tapped(data: unknown, messageId: string | null): void;
}
