import { useState } from "react";
import { useLanguage } from "#engine/language/use-language.ts";
import type { Settings } from "#engine/store/records/settings.ts";
import { saveSettings } from "#ui/store/account/settings-actions.ts";
import { setBanner } from "#ui/store/app-store.ts";

/** Saves which model keeps memories. Until that has worked, the choice is `pending`: shown, and not to be changed. */
export const useMemoryChoice = () => {
  const { t } = useLanguage();
  const [pending, setPending] = useState<Partial<Settings> | null>(null);
  const choose = async (choice: Partial<Settings>): Promise<void> => {
    setPending(choice);
    await saveSettings(choice).catch(() =>
      setBanner(t("记忆模型保存失败，请重试。", "Could not save the memory model. Please retry.")),
    );
    setPending(null);
  };
  return { pending, choose };
};
