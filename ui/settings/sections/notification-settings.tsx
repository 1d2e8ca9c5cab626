/*
 * Lays out the notification ticks and the sound row. The first tick is the master for the two
 * desktop ticks: its stored value is read from the app store and disables the fieldset around
 * them. The sound row stands outside the fieldset and stays usable when notifications are off.
 */
import { useLanguage } from "#engine/language/use-language.ts";
import { useAppStore } from "#ui/store/app-store.ts";
import { SettingCheckbox } from "../controls/setting-checkbox.tsx";
import { NotificationSoundRow } from "./notification-sound-row.tsx";
import "./notification-settings.css";

export const NotificationSettings = () => {
  const { t } = useLanguage();
  // Undefined until the settings are loaded, which counts as off. A disabled fieldset disables the
  // controls in it but leaves their stored values alone, so they are back when the master is
  // ticked again.
  const isOn = useAppStore(({ settings }) => settings?.conversationNotificationsEnabled);
  return (
    <>
      <h4>{t("通知", "Notifications")}</h4>
      <p className="hint">
        {t(
          "本节所有通知设置仅保存在当前设备，不会随账号同步到其他设备。",
          "All notification settings in this section are saved only on this device and do not sync to other devices with your account.",
        )}
      </p>
      <SettingCheckbox
        setting="conversationNotificationsEnabled"
        label={t("对话结束或需要输入时通知", "Notify when a conversation ends or needs input")}
      />
      <fieldset className="desktop-notifications" disabled={!isOn}>
        <legend>{t("电脑通知同步", "Desktop notification sync")}</legend>
        <p className="hint">
          {t(
            "分别选择在这台手机上接收哪些电脑对话通知。",
            "Choose which desktop conversation notifications this phone receives.",
          )}
        </p>
        <SettingCheckbox setting="desktopChatNotificationsEnabled" label={t("Chat 通知", "Chat notifications")} />
        <SettingCheckbox setting="desktopCodexNotificationsEnabled" label={t("Agent 通知", "Agent notifications")} />
      </fieldset>
      <NotificationSoundRow />
    </>
  );
};
