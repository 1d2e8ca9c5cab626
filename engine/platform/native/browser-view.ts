import type { Browser } from "@capacitor/browser";
import type { AppLifecycle, Platform } from "../platform.ts";

/**
 * The system browser's view, which covers the page until it reports its end. Android lays an activity of its own over the
 * app and may lose that report, so there `returned`, the app's coming to the front, ends it too.
 */
export const createBrowserView = (
  browser: Pick<typeof Browser, "open" | "close" | "addListener">,
  returned: AppLifecycle["onActiveChange"] | null,
): Pick<Platform, "openExternalUrl" | "overlay"> => {
  let covered = false;
  const uncover = (): void => {
    covered = false;
  };
  const ignore = (): void => undefined;
  browser.addListener("browserFinished", uncover).catch(ignore);
  returned?.((active) => {
    if (active) uncover();
  }).catch(ignore);
  return {
    openExternalUrl: async (url) => {
      const wasCovered = covered;
      covered = true;
      try {
        await browser.open({ url });
      } catch (error) {
        // An iPhone opens no second page over the first one.
        covered = wasCovered;
        throw error;
      }
      return true;
    },
    overlay: {
      get covered() {
        return covered;
      },
      close: async () => {
        uncover();
        await browser.close();
      },
    },
  };
};
