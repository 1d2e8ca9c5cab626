import { useEffect, useState } from "react";
import { setSettingsOpen, useAppStore } from "#ui/store/app-store.ts";
import { reportFailure } from "./report-failure.ts";

type SettingsCode = typeof import("#ui/settings/settings-panel.tsx");

/**
 * The settings panel while it is open; its code is fetched at the first opening. Not through `lazy`, which holds back
 * what it has loaded for 300 ms, and takes the workspace down when the loading fails.
 */
export const SettingsOnDemand = () => {
  const open = useAppStore((state) => state.settingsOpen);
  const [code, setCode] = useState<SettingsCode | null>(null);

  useEffect(() => {
    if (!open || code) return undefined;
    const waiting = new AbortController();
    const report = reportFailure(waiting.signal, "无法打开设置", "Could not open the settings");
    import("#ui/settings/settings-panel.tsx").then(setCode, (error) => {
      report(error);
      setSettingsOpen(false);
    });
    return () => waiting.abort();
  }, [open, code]);

  return open && code && <code.SettingsPanel />;
};
