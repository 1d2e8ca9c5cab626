import { useLanguage } from "#engine/language/use-language.ts";
import { Dialog } from "#ui/shared/dialog/dialog.tsx";
import { setSettingsOpen } from "#ui/store/app-store.ts";
import { AgentSection } from "./sections/agent-section.tsx";
import { AppearanceSection } from "./sections/appearance-section.tsx";
import { ChatSection } from "./sections/chat-section.tsx";
import { GlobalSection } from "./sections/global-section.tsx";
import { GuideEntry } from "./sections/guide-entry.tsx";
import { UpdateSection } from "./updates/update-section.tsx";
import "./settings-panel.css";

export interface SettingsPanelProps {
  /** Starts the guide for newcomers; missing while it runs. */
  readonly onOpenOnboarding?: (() => void) | undefined;
}

/** The account's settings. */
export const SettingsPanel = ({ onOpenOnboarding }: SettingsPanelProps) => {
  const { t } = useLanguage();
  return (
    <Dialog
      className="settings-panel"
      level="settings"
      title={t("设置", "Settings")}
      escapeSparesFields
      onClose={() => setSettingsOpen(false)}
    >
      <div className="panel-body settings-body">
        <AppearanceSection />
        {onOpenOnboarding && <GuideEntry onOpen={onOpenOnboarding} />}
        <UpdateSection />
        <AgentSection />
        <ChatSection />
        <GlobalSection />
      </div>
    </Dialog>
  );
};
