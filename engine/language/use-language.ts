import { useSyncExternalStore } from "react";
import type { Language } from "#engine/shared/language-choice.ts";
import { getLanguage, pickLanguage, setLanguage, subscribeLanguage } from "./language-store.ts";

type TextPicker = (chinese: string, english: string) => string;

/** One picker for each language, so that `t` stays the same function until the language changes. */
const pickers: Readonly<Record<Language, TextPicker>> = {
  "zh-CN": (chinese, english) => pickLanguage("zh-CN", chinese, english),
  en: (chinese, english) => pickLanguage("en", chinese, english),
};

export const useLanguage = (): {
  readonly language: Language;
  readonly setLanguage: (language: Language) => void;
  readonly t: TextPicker;
} => {
  const language = useSyncExternalStore(subscribeLanguage, getLanguage);
  return { language, setLanguage, t: pickers[language] };
};
