import { checkClientAccess } from "#engine/backend/access/client-access.ts";
import { bootApp } from "#engine/host/boot-app.ts";
import { startupErrorScreen } from "#engine/host/startup-error-screen.ts";
import { startLanguage } from "#engine/language/language-store.ts";
import { currentPlatform } from "#engine/platform/current-platform.ts";
import type { Platform } from "#engine/platform/platform.ts";

/** The styles tell phones apart by this mark. In a phone's app the page does not zoom; in a browser it may. */
const markPlatform = ({ name, native }: Platform): void => {
  document.documentElement.dataset.mossferryPlatform = native ? name : "mobile";
  if (!native) return;
  document
    .querySelector('meta[name="viewport"]')
    ?.setAttribute("content", "width=device-width, initial-scale=1.0, maximum-scale=1.0, viewport-fit=cover");
};

/**
 * A focus that a script gives has a ring in Chromium also for whoever taps: until a touch has given one, and again once
 * something has been typed on the screen. So the element is marked. On the page's root, the mark would have all styles
 * computed anew each time.
 */
const markTappedFocus = (): void => {
  let isTapping = false;
  const mark = (element: unknown): void => {
    if (element instanceof Element) element.toggleAttribute("data-tapped", isTapping);
  };
  /** Writing is no sign of somebody who finds the way by keys. */
  const isWriting = ({ key, target }: KeyboardEvent): boolean =>
    key !== "Tab" && key !== "Escape" && target instanceof Element && target.matches(":read-write");
  const listen = <Name extends keyof WindowEventMap>(name: Name, hear: (event: WindowEventMap[Name]) => void): void =>
    window.addEventListener(name, hear, { capture: true });
  listen("focus", ({ target }) => mark(target));
  listen("pointerdown", () => {
    isTapping = true;
  });
  listen("keydown", (event) => {
    if (isWriting(event)) return;
    isTapping = false;
    mark(document.activeElement);
  });
};

startLanguage();
markPlatform(currentPlatform);
markTappedFocus();

// Nothing is shown until the backend has let this version in. Asked now, it answers while the app starts. A failure is not
// kept: whoever needs the answer asks again.
checkClientAccess().catch(() => undefined);

// Fetched while the engine opens its database, and after the mark, by which its layouts are chosen.
const interfaceCode = import("#ui/shell/root/mount.tsx");
// Its failure is the start's, and is told when the start comes to it.
interfaceCode.catch(() => undefined);
bootApp(currentPlatform, async () => (await interfaceCode).mountInterface()).catch(startupErrorScreen);
