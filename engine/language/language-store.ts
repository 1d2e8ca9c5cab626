import { chooseLanguage, formerLanguageKey, type Language, languageKey } from "#engine/shared/language-choice.ts";
import { pageStorage } from "#engine/shared/page-storage.ts";
import type { Unsubscribe } from "#engine/shared/unsubscribe.ts";

/** The language of this device. It belongs to no account and outlives every switch between them. */
interface LanguageStore {
  language: Language;
  readonly listeners: Set<() => void>;
}

const store: LanguageStore = { language: "zh-CN", listeners: new Set() };

/** Called once, before anything else of the app writes a text. */
export const startLanguage = (): void => {
  store.language = detectLanguage();
  markPage();
};

/** The rule of the page's early script, so that the boot text and the app agree. */
const detectLanguage = (): Language => {
  const stored = pageStorage.getItem(languageKey);
  const language = chooseLanguage(stored || pageStorage.getItem(formerLanguageKey));
  if (!stored) pageStorage.setItem(languageKey, language);
  return language;
};

export const getLanguage = (): Language => store.language;

export const setLanguage = (language: Language): void => {
  const changed = language !== store.language;
  store.language = language;
  pageStorage.setItem(languageKey, language);
  markPage();
  if (changed) for (const listener of [...store.listeners]) listener();
};

export const subscribeLanguage = (listener: () => void): Unsubscribe => {
  store.listeners.add(listener);
  return () => store.listeners.delete(listener);
};

/** The text in the current language. */
export const pickText = (chinese: string, english: string): string => pickLanguage(store.language, chinese, english);

export const pickLanguage = (language: Language, chinese: string, english: string): string =>
  language === "en" ? english : chinese;

/** Screen readers choose the voice by it, and the web view the shape of Chinese letters. */
const markPage = (): void => {
  if (typeof document !== "undefined") document.documentElement.lang = store.language;
};
