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
 * something has been typed on the screen. Writing is no sign of somebody who finds the way by keys.
 */
const markPointer = (): void => {
  const mark = (isInUse: boolean): void => void document.documentElement.toggleAttribute("data-pointer", isInUse);
  const isWriting = ({ key, target }: KeyboardEvent): boolean =>
    key !== "Tab" && key !== "Escape" && target instanceof Element && target.matches(":read-write");
  window.addEventListener("pointerdown", () => mark(true), { capture: true });
  window.addEventListener("keydown", (event) => isWriting(event) || mark(false), { capture: true });
};

startLanguage();
markPlatform(currentPlatform);
markPointer();

// Nothing is shown until the backend has let this version in. Asked now, it answers while the app starts. A failure is not
// kept: whoever needs the answer asks again.
checkClientAccess().catch(() => undefined);

// Fetched while the engine opens its database, and after the mark, by which its layouts are chosen.
const interfaceCode = import("#ui/shell/root/mount.tsx");
// Its failure is the start's, and is told when the start comes to it.
interfaceCode.catch(() => undefined);
bootApp(currentPlatform, async () => (await interfaceCode).mountInterface()).catch(startupErrorScreen);
