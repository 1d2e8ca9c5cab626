import { chooseLanguage, formerLanguageKey, languageKey } from "#engine/shared/language-choice.ts";

/** Puts the boot text into the reader's language before any other code runs. The page itself is written in Chinese. */
const languageBootScript = (): void => {
  try {
    let stored = localStorage.getItem(languageKey);
    if (!stored) {
      stored = localStorage.getItem(formerLanguageKey);
      if (stored) localStorage.setItem(languageKey, stored);
    }
    const language = chooseLanguage(stored);
    if (!stored) localStorage.setItem(languageKey, language);
    if (language !== "en") return;
    document.documentElement.lang = language;
    const bootText = document.querySelector(".mobile-bootstrap");
    if (bootText) bootText.textContent = "Starting Mossferry…";
  } catch {
    // Without storage the Chinese text stays until the app has started.
  }
};

languageBootScript();
