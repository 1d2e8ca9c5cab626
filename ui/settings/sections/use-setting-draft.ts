import { createContext, useContext, useEffect, useState } from "react";
import { pickText } from "#engine/language/language-store.ts";
import type { Settings } from "#engine/store/records/settings.ts";
import { saveSettings } from "#ui/store/account/settings-actions.ts";

export interface DraftRules {
  /** What saving this text changes; null for a text that cannot be saved, or would change nothing. */
  readonly patchOf: (text: string) => Partial<Settings> | null;
  readonly failureText: (error: unknown) => string;
}

export interface SettingDraft {
  readonly text: string;
  readonly status: string;
  readonly saving: boolean;
  readonly canSave: boolean;
  readonly type: (text: string) => void;
  readonly save: () => Promise<void>;
}

/** Hears of each field that begins to hold unsaved text (1), and of each that no longer does (-1). */
export const UnsavedDrafts = createContext<(change: 1 | -1) => void>(() => undefined);

/** A field with a Save button of its own. While untouched it follows what is stored; what was typed no sync replaces. */
export const useSettingDraft = (stored: string, { patchOf, failureText }: DraftRules): SettingDraft => {
  const [typed, setTyped] = useState<string | null>(null);
  const [saving, setSaving] = useState(false);
  const [status, setStatus] = useState("");
  if (typed === stored && !saving) setTyped(null);
  const text = typed ?? stored;
  const unsaved = typed !== null;
  const countUnsaved = useContext(UnsavedDrafts);
  useEffect(() => {
    if (!unsaved) return undefined;
    countUnsaved(1);
    return () => countUnsaved(-1);
  }, [unsaved, countUnsaved]);
  const patch = saving ? null : patchOf(text);

  const type = (next: string): void => {
    setTyped(next);
    setStatus("");
  };

  const save = async (): Promise<void> => {
    if (!patch) return;
    setSaving(true);
    try {
      await saveSettings(patch);
      // The engine may have corrected the value, and the field says what counts.
      setTyped((latest) => (latest === text ? null : latest));
      setStatus(pickText("✓ 已保存", "✓ Saved"));
    } catch (error) {
      setStatus(failureText(error));
    } finally {
      setSaving(false);
    }
  };

  return { text, status, saving, canSave: patch !== null, type, save };
};
