import type { BackendClient, BackendResult, Row } from "#engine/backend/http/backend-client.ts";
import { requireSuccess, rowsOf } from "#engine/backend/sync/backend-results.ts";
import { desktopNotificationSettings } from "#engine/notices/notice-rules.ts";
import { writeSyncDiagnostic } from "#engine/platform/diagnostics.ts";
import type { Platform } from "#engine/platform/platform.ts";
import type { Language } from "#engine/shared/language-choice.ts";
import { pageStorage } from "#engine/shared/page-storage.ts";
import { isPlainObject } from "#engine/shared/plain-data.ts";
import type { SettingKey, Settings } from "#engine/store/records/settings.ts";

/** This phone in the backend's list of those that get an account's notices. */
export interface PushRegistrations {
  /** "invalid" when the push service has refused the token before. */
  register(device: PushDevice): Promise<"registered" | "invalid">;
  /** Under the token that it was last registered with, and the present one. Does nothing for a phone that never got one. */
  remove(userId: string, token: string | null): Promise<void>;
  /** Whether the account's notices came to this phone when it was last told, perhaps before the app was restarted. */
  isKnown(userId: string): boolean;
}

export interface PushDevice {
  readonly token: string;
  readonly userId: string;
  readonly language: Language;
  readonly settings: Settings;
}

/** The backend sends by these, so a change of them must reach it. */
export const pushedSettings = [
  "conversationNotificationsEnabled",
  "conversationNotificationSound",
  "conversationNotificationVolume",
  "desktopConversationNotificationsEnabled",
  "desktopChatNotificationsEnabled",
  "desktopCodexNotificationsEnabled",
] as const satisfies readonly SettingKey[];

interface RegistrationParts {
  readonly client: BackendClient;
  readonly platform: Pick<Platform, "name" | "push" | "writeDiagnostic">;
}

export const createPushRegistrations = ({ client, platform }: RegistrationParts): PushRegistrations => ({
  register: async (device) => {
    const report = (result: object): void =>
      writeSyncDiagnostic(platform, { kind: "request", event: "push-registration", ...result });
    try {
      const environment = await readEnvironment(platform);
      const row = { ...deviceRow(device), platform: platform.name, ...environment };
      const status = await checkPushRegistration((columns) =>
        client.from("push_devices").upsert(row, { onConflict: "token,user_id" }).select(columns),
      );
      if (status === "registered") pageStorage.setItem(knownKey(device.userId), device.token);
      else pageStorage.removeItem(knownKey(device.userId));
      report({ status, ...(environment && { environment: environment.apns_environment }) });
      return status;
    } catch (error) {
      report({ status: "failed", code: errorCode(error) });
      throw error;
    }
  },
  remove: async (userId, token) => {
    for (const known of new Set([pageStorage.getItem(knownKey(userId)), token])) {
      if (known) requireSuccess(await client.from("push_devices").delete().eq("token", known).eq("user_id", userId));
    }
    pageStorage.removeItem(knownKey(userId));
  },
  isKnown: (account) => pageStorage.getItem(knownKey(account)) !== null,
});

/** Holds the token, so that the phone can be taken off the list while its push service cannot be reached. */
const knownKey = (userId: string): string => `mossferry.pushRegistered.${userId}`;

const readEnvironment = async ({ push }: Pick<Platform, "push">) => {
  if (!push?.environment) return null;
  const environment = await push.environment();
  if (environment !== "development" && environment !== "production") throw new Error("Invalid native APNs environment");
  return { apns_environment: environment };
};

const deviceRow = ({ token, userId, language, settings }: PushDevice) => {
  const { desktopChatNotificationsEnabled: chat, desktopCodexNotificationsEnabled: codex } =
    desktopNotificationSettings(settings);
  return {
    token,
    user_id: userId,
    sound: settings.conversationNotificationSound && settings.conversationNotificationVolume !== 0,
    language: language === "en" ? "en" : "zh",
    desktop_notifications: chat || codex,
    desktop_chat_notifications: chat,
    desktop_codex_notifications: codex,
    updated_at: new Date().toISOString(),
  };
};

/** Writes the row by `upsert`, which returns the columns that it is given. */
export const checkPushRegistration = async (
  upsert: (columns: string) => PromiseLike<BackendResult<readonly Row[]>>,
): Promise<"registered" | "invalid"> => {
  const written = await upsert("invalidated_at");
  // Older backends do not note refusals yet.
  const isColumnMissing = written.error?.code === "42703" && written.error.message.includes("invalidated_at");
  const response = isColumnMissing ? await upsert("updated_at") : written;
  if (response.error) throw Object.assign(new Error(response.error.message), { code: response.error.code });
  const [row] = rowsOf(response);
  if (!row) throw new Error("Push registration returned no device");
  return row.invalidated_at ? "invalid" : "registered";
};

/** Codes of the database alone: other texts may hold anything. */
const errorCode = (error: unknown): string => {
  const code = isPlainObject(error) ? error.code : null;
  return typeof code === "string" && /^[A-Z0-9]{5,12}$/.test(code) ? code : "unknown";
};
