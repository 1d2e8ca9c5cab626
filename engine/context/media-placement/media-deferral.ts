import { parseUrl } from "#engine/shared/public-urls.ts";

/** What the device and its owner say of loading and of motion. */
export interface MediaWishes {
  readonly saveData: boolean;
  readonly reducedMotion: boolean;
}

/** Whether a moving picture waits for a tap. */
export const shouldDeferGif = ({ isMobile, saveData, reducedMotion }: MediaWishes & { readonly isMobile: boolean }) =>
  isMobile || saveData || reducedMotion;

/** The same for a still one. Some kinds of still pictures may move all the same. */
export const shouldDeferImage = ({ url, saveData, reducedMotion }: MediaWishes & { readonly url: string }): boolean => {
  const path = parseUrl(url)?.pathname;
  return saveData || (reducedMotion && (path === undefined || /\.(?:png|svg)$/i.test(path)));
};
