import { directBackendUrl, gatewayBackendUrl, siteUrl } from "#engine/shared/build-settings.ts";
import { parseUrl } from "#engine/shared/public-urls.ts";
import type { SignIn } from "../auth/sign-in.ts";
import { html } from "./html.ts";
import { type PageLanguage, pageResponse } from "./page.ts";
import { strayPage } from "./stray-page.ts";

/** The product's own site: the page where a sign-in starts, and the release feed with its page. */
export const answerSite = async (request: Request, signIn: SignIn): Promise<Response> => {
  const { pathname, searchParams } = new URL(request.url);
  const language: PageLanguage = searchParams.get("lang") === "en" ? "en" : "zh-CN";
  switch (pathname) {
    case "/start": {
      const authorize = parseUrl(searchParams.get("authorize_url") ?? "");
      if (!authorize || !authorizeUrls.includes(authorize.origin + authorize.pathname)) return strayPage(language);
      const mode = searchParams.get("mode") === "add-account" ? "add-account" : "sign-in";
      return await signIn.answer(request, authorize.searchParams, { language, mode });
    }
    case "/updates/latest.json":
      return Response.json({ html_url: `${siteUrl}/downloads/`, assets: [] });
    case "/downloads/":
      return pageResponse(
        "en",
        "Downloads",
        html`<h1>Nothing newer</h1><p class="site-text">You have the latest version.</p>`,
      );
    default:
      return new Response("Not found", { status: 404 });
  }
};

const authorizeUrls = [gatewayBackendUrl, directBackendUrl].map((url) => `${url}/auth/v1/oauth/authorize`);
