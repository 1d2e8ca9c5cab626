/*
 * Routes requests by their exact path. A sign-in start is checked and then handed to `signIn`
 * together with the query of the authorize address that it carries; the other pages are answered
 * from here alone. The release feed lists no assets, in line with the downloads page, which says
 * that nothing is newer.
 */
import { languageOfRequest } from "#emulators/network/request-language.ts";
import { pickLanguage } from "#engine/language/language-store.ts";
import { directBackendUrl, gatewayBackendUrl, siteUrl } from "#engine/shared/build-settings.ts";
import { parseUrl } from "#engine/shared/public-urls.ts";
import type { SignIn } from "../auth/sign-in.ts";
import { invalidLinkPage } from "./invalid-link-page.ts";
import { pageResponse } from "./page.ts";

/** The product's own site: the page where a sign-in starts, and the release feed with its page. */
export const handleSite = async (request: Request, signIn: SignIn): Promise<Response> => {
  const { pathname, searchParams } = new URL(request.url);
  switch (pathname) {
    case "/start": {
      const language = searchParams.get("lang") === "en" ? "en" : "zh-CN";
      const authorize = parseUrl(searchParams.get("authorize_url") ?? "");
      // Only origin and path are compared, so the address may carry its own query:
      // ".../auth/v1/oauth/authorize?state=1" is matched without "?state=1".
      if (!authorize || !authorizeUrls.includes(authorize.origin + authorize.pathname))
        return invalidLinkPage(language);
      const mode = searchParams.get("mode") === "add-account" ? "add-account" : "sign-in";
      return await signIn.handle(request, authorize.searchParams, { language, mode });
    }
    case "/updates/latest.json":
      return Response.json({ html_url: `${siteUrl}/downloads/`, assets: [] });
    case "/downloads/": {
      const language = languageOfRequest(request);
      return pageResponse(language, {
        title: pickLanguage(language, "没有更新的版本", "Nothing newer"),
        text: pickLanguage(language, "你用的已是最新版。", "You have the latest version."),
      });
    }
    default:
      return new Response("Not found", { status: 404 });
  }
};

/**
 * Both ways to reach the backend are accepted as the target of a sign-in.
 */
const authorizeUrls = [gatewayBackendUrl, directBackendUrl].map((url) => `${url}/auth/v1/oauth/authorize`);
