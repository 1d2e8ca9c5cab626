import { pickLanguage } from "#engine/language/language-store.ts";
import type { Language } from "#engine/shared/language-choice.ts";
import { pageResponse } from "./page.ts";

/** For sign-in links that do not come from the app. */
export const invalidLinkPage = (language: Language): Response =>
  pageResponse(language, {
    title: pickLanguage(language, "登录链接不完整", "This sign-in link is not complete"),
    text: pickLanguage(language, "请回到应用，从那里开始登录。", "Return to the app and start the sign-in there."),
    status: 400,
  });
