/** "mobile" is every browser outside the two apps. */
export type PagePlatform = "android" | "ios" | "mobile";

/** What the page was marked as before the interface was loaded. */
export const pagePlatform = (): PagePlatform => {
  const marker = globalThis.document?.documentElement.dataset.mossferryPlatform;
  return marker === "android" || marker === "ios" ? marker : "mobile";
};

/** Whether the page runs inside the Android or the iOS app. */
export const isPhonePlatform = (platform: string | undefined = pagePlatform()): boolean =>
  platform === "android" || platform === "ios";
