import type { SettingKey, Settings } from "#engine/store/records/settings.ts";
import { saveSettings } from "#ui/store/account/settings-actions.ts";
import { setBanner, useAppStore } from "#ui/store/app-store.ts";
import { TickRow, type TickRowProps } from "./tick-row.tsx";

type SwitchKey = { [Key in SettingKey]: Settings[Key] extends boolean ? Key : never }[SettingKey];

interface SettingCheckboxProps extends Omit<TickRowProps, "checked" | "onChange"> {
  readonly setting: SwitchKey;
  /** For the banner. Without one, the tick that stays as it was is all that tells of a failure. */
  readonly failure?: string;
}

/** Shows what is stored and nothing else, so that a save that failed never looks like one that worked. */
export const SettingCheckbox = ({ setting, failure, ...row }: SettingCheckboxProps) => {
  const checked = useAppStore(({ settings }) => settings?.[setting] === true);
  const save = (): Promise<void> =>
    saveSettings({ [setting]: !checked }).catch(() => {
      if (failure) setBanner(failure);
    });
  return <TickRow {...row} checked={checked} onChange={save} />;
};
