import type { Platform } from "#engine/platform/platform.ts";
import { attemptAction } from "#engine/shared/attempt-action.ts";
import { parseUrl } from "#engine/shared/public-urls.ts";

/** Leads web pages out of the app: links that are clicked, and windows that the page opens. */
export const installExternalLinks = (platform: Pick<Platform, "openExternalUrl">): void => {
  const open = (url: string): void => {
    void attemptAction("打开外部浏览器", () => platform.openExternalUrl(url));
  };

  const openWindow = window.open;
  window.open = (...request) => {
    const url = foreignUrl(request[0]);
    if (url === null) return openWindow.apply(window, request);
    open(url);
    return null;
  };

  document.addEventListener("click", (event) => {
    const link = event.defaultPrevented ? null : linkAt(event.target);
    const url = link && !link.hasAttribute("download") ? foreignUrl(link.getAttribute("href")) : null;
    if (url === null) return;
    event.preventDefault();
    open(url);
  });
};

/** The absolute address if it leads to the web, read against the page's own; else null. */
const externalHttpUrl = (value: string | URL | null | undefined): string | null => {
  const url = value ? parseUrl(String(value), document.baseURI) : null;
  return url?.protocol === "http:" || url?.protocol === "https:" ? url.href : null;
};

/** Android serves the page itself from a web address, so a link inside the page is one too. It stays in the page. */
const foreignUrl = (value: string | URL | null | undefined): string | null => {
  const url = externalHttpUrl(value);
  return url !== null && new URL(url).origin !== location.origin ? url : null;
};

const linkAt = (target: EventTarget | null): Element | null => {
  const element = target instanceof Element ? target : target instanceof Node ? target.parentElement : null;
  return element?.closest("a[href], area[href]") ?? null;
};
