import { chooseLanguage, formerLanguageKey, languageKey } from "#engine/shared/language-choice.ts";

/**
 * Puts the boot text into the reader's language before any other code runs. The page itself is written in Chinese. A web
 * view that is too old cannot read the app's code at all, so whoever waits there learns it here.
 */
const languageBootScript = (): void => {
  const bootText = document.querySelector(".mobile-bootstrap");
  // The newest of what the app needs: it came with exactly the versions that the text names.
  const isTooOld = !("toWellFormed" in String.prototype);
  if (bootText && isTooOld) {
    bootText.classList.add("mobile-bootstrap--error");
    bootText.textContent =
      "请更新此手机的系统：Mossferry 需要 iOS 16.4 或更高版本，或 Android System WebView 111 或更高版本。";
  }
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
    if (!bootText) return;
    bootText.textContent = isTooOld
      ? "Please update this phone: Mossferry needs iOS 16.4 or later, or Android System WebView 111 or later."
      : "Starting Mossferry…";
  } catch {
    // Without storage the Chinese text stays until the app has started.
  }
};

languageBootScript();
