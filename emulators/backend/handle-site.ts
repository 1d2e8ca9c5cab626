/*
 * Answers requests by their path alone. A sign-in is passed on to the handler it was given, the
 * feed and the files come from the releases, and the download page is written here in the reader's
 * language. Other paths that name no release file get a 404.
 */
import { languageOfRequest } from "#emulators/network/request-language.ts";
import { pickLanguage } from "#engine/language/language-store.ts";
import { directBackendUrl, gatewayBackendUrl } from "#engine/shared/build-settings.ts";
import { parseUrl } from "#engine/shared/public-urls.ts";
import type { SignIn } from "./auth/sign-in.ts";
import { invalidLinkPage } from "./site/invalid-link-page.ts";
import { pageResponse } from "./site/page.ts";
import { type Releases, releaseFeed, releaseFile } from "./site/releases.ts";

/** The product's own site: the page where a sign-in starts, and the release feed with its page. */
export const handleSite = async (request: Request, signIn: SignIn, releases: Releases): Promise<Response> => {
  const { pathname, searchParams } = new URL(request.url);
  switch (pathname) {
    case "/start": {
      const language = searchParams.get("lang") === "en" ? "en" : "zh-CN";
      const authorize = parseUrl(searchParams.get("authorize_url") ?? "");
      // Compares origin and path as a whole and leaves the query out, so the parameters may vary
      // while another host or a longer path gets the invalid link page.
      if (!authorize || !authorizeUrls.includes(authorize.origin + authorize.pathname))
        return invalidLinkPage(language);
      const mode = searchParams.get("mode") === "add-account" ? "add-account" : "sign-in";
      return await signIn.handle(request, authorize.searchParams, { language, mode });
    }
    case "/updates/latest.json":
      return releaseFeed(releases);
    case "/downloads/": {
      const language = languageOfRequest(request);
      return pageResponse(language, {
        title: pickLanguage(language, "下载 Mossferry", "Download Mossferry"),
        text: pickLanguage(
          language,
          `最新版本是 v${releases.latestVersion}。`,
          `The latest version is v${releases.latestVersion}.`,
        ),
      });
    }
    default:
      return releaseFile(releases, pathname) ?? new Response("Not found", { status: 404 });
  }
};

/**
 * The base URLs must not end in a slash, or the doubled slash would match no request.
 */
const authorizeUrls = [gatewayBackendUrl, directBackendUrl].map((url) => `${url}/auth/v1/oauth/authorize`);
