import type { ReactNode } from "react";
import type { SettingKey, Settings } from "#engine/store/records/settings.ts";
import { saveSettings } from "#ui/store/account/settings-actions.ts";
import { setBanner, useAppStore } from "#ui/store/app-store.ts";
import "./setting-checkbox.css";

type SwitchKey = { [Key in SettingKey]: Settings[Key] extends boolean ? Key : never }[SettingKey];

interface SettingCheckboxProps {
  readonly setting: SwitchKey;
  readonly label: string;
  /** For the banner. Without one, the tick that stays as it was is all that tells of a failure. */
  readonly failure?: string;
  /** Stands at the end of the row. */
  readonly help?: ReactNode;
  readonly "data-onboarding-advanced"?: true;
}

/** Shows what is stored and nothing else, so that a save that failed never looks like one that worked. */
export const SettingCheckbox = ({ setting, label, failure, help, ...marks }: SettingCheckboxProps) => {
  const checked = useAppStore(({ settings }) => settings?.[setting] === true);
  const save = (): Promise<void> =>
    saveSettings({ [setting]: !checked }).catch(() => {
      if (failure) setBanner(failure);
    });
  return (
    <div className="setting-tick">
      <label className="check-row" {...marks}>
        <input type="checkbox" checked={checked} onChange={save} />
        {label}
      </label>
      {help}
    </div>
  );
};
