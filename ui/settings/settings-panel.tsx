import { useLanguage } from "#engine/language/use-language.ts";
import { Dialog } from "#ui/shared/dialog/dialog.tsx";
import { setSettingsOpen } from "#ui/store/app-store.ts";
import { AgentSection } from "./sections/agent-section.tsx";
import { AppearanceSection } from "./sections/appearance-section.tsx";
import { ChatSection } from "./sections/chat-section.tsx";
import { GlobalSection } from "./sections/global-section.tsx";
import { UpdateSection } from "./updates/update-section.tsx";
import "./settings-panel.css";

/** The account's settings. */
export const SettingsPanel = () => {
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
        <UpdateSection />
        <AgentSection />
        <ChatSection />
        <GlobalSection />
      </div>
    </Dialog>
  );
};
