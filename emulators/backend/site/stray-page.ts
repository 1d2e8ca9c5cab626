import { html } from "./html.ts";
import { type PageLanguage, pageResponse } from "./page.ts";

/** For sign-in links that do not come from the app. */
export const strayPage = (language: PageLanguage): Response => {
  const english = language === "en";
  const title = english ? "This sign-in link is not complete" : "登录链接不完整";
  const advice = english ? "Return to the app and start the sign-in there." : "请回到应用，从那里开始登录。";
  return pageResponse(language, title, html`<h1>${title}</h1><p class="site-text">${advice}</p>`, 400);
};
