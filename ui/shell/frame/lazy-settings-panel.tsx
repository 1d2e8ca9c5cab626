import { type ComponentType, useEffect, useState } from "react";
import type { SettingsPanelProps } from "#ui/settings/settings-panel.tsx";
import { setBanner, setSettingsOpen, useAppStore } from "#ui/store/app-store.ts";
import { cleanErrorMessage } from "#ui/store/error-text.ts";

/** The settings while they are open. Their code comes with the first opening; if it fails to, the workspace stays. */
export const LazySettingsPanel = ({ onOpenOnboarding }: SettingsPanelProps) => {
  const open = useAppStore((state) => state.settingsOpen);
  const [code, setCode] = useState<{ readonly SettingsPanel: ComponentType<SettingsPanelProps> } | null>(null);

  useEffect(() => {
    if (!open) return;
    import("#ui/settings/settings-panel.tsx").then(setCode, (error: unknown) => {
      setSettingsOpen(false);
      setBanner(cleanErrorMessage(error));
    });
  }, [open]);

  return open && code && <code.SettingsPanel onOpenOnboarding={onOpenOnboarding} />;
};
