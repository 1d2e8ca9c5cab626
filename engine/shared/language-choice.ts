export type Language = "zh-CN" | "en";

export const languageKey = "mossferry.language";
/** Where earlier versions kept the choice. Never written. */
export const formerLanguageKey = "plumwick.language";

/** The stored choice, else the language of the phone: Chinese of any kind, or English. */
export const chooseLanguage = (stored: string | null): Language => {
  if (stored === "en" || stored === "zh-CN") return stored;
  const preferred = navigator.languages[0] ?? navigator.language;
  return preferred.toLowerCase().startsWith("zh") ? "zh-CN" : "en";
};
