/*
 * Shows the settings as one dialog and keeps it from being closed over unsaved text. The sections
 * inside UnsavedDrafts are handed a function that raises or lowers a shared count. While that
 * count is above zero, the dialog is told so and closing goes through leaveText, which decides
 * with the same flag. The other sections stand outside and have no part in the count.
 */
import { useReducer } from "react";
import { useLanguage } from "#engine/language/use-language.ts";
import { Dialog } from "#ui/shared/dialog/dialog.tsx";
import { leaveText, setSettingsOpen } from "#ui/store/app-store.ts";
import { AgentSection } from "./sections/agent-section.tsx";
import { AppearanceSection } from "./sections/appearance-section.tsx";
import { ChatSection } from "./sections/chat-section.tsx";
import { GlobalSection } from "./sections/global-section.tsx";
import { GuideEntry } from "./sections/guide-entry.tsx";
import { UnsavedDrafts } from "./sections/use-setting-draft.ts";
import { UpdateSection } from "./updates/update-section.tsx";
import "./settings-panel.css";

export interface SettingsPanelProps {
  /** Starts the guide for newcomers; missing while it runs. */
  readonly onOpenOnboarding?: (() => void) | undefined;
}

/** The account's settings. */
export const SettingsPanel = ({ onOpenOnboarding }: SettingsPanelProps) => {
  const { t } = useLanguage();
  // A count and not a flag, because several drafts can be unsaved at once: +1, +1 and -1 leave 1,
  // so the panel still counts as unsaved.
  const [unsavedDrafts, countUnsaved] = useReducer((count: number, change: 1 | -1) => count + change, 0);
  const unsaved = unsavedDrafts > 0;
  return (
    <Dialog
      className="settings-panel"
      level="settings"
      title={t("设置", "Settings")}
      escapeSparesFields
      unsaved={unsaved}
      onClose={() => leaveText(unsaved, () => setSettingsOpen(false))}
    >
      <div className="panel-body settings-body">
        <AppearanceSection />
        {onOpenOnboarding && <GuideEntry onOpen={onOpenOnboarding} />}
        <UpdateSection />
        <AgentSection />
        <UnsavedDrafts value={countUnsaved}>
          <ChatSection />
          <GlobalSection />
        </UnsavedDrafts>
      </div>
    </Dialog>
  );
};
