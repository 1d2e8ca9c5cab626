import { useSyncExternalStore } from "react";
import { parseUrl } from "#engine/shared/public-urls.ts";
import type { ResponseMediaItem } from "#engine/store/records/response-media.ts";
import { useMediaQuery } from "#ui/shared/layout/layout-queries.ts";

/** What the phone and its owner say of loading and of motion. */
export interface MediaPolicy {
  readonly saveData: boolean;
  readonly reducedMotion: boolean;
}

/** Whether a picture is loaded only after a tap: one that moves always, and one of a kind that may where motion is unwanted. */
export const waitsForTap = (
  { kind, url }: Pick<ResponseMediaItem, "kind" | "url">,
  { saveData, reducedMotion }: MediaPolicy,
): boolean =>
  kind === "gif" || saveData || (reducedMotion && /\.(?:png|svg)$/i.test(parseUrl(url)?.pathname ?? ".png"));

export const useMediaPolicy = (): MediaPolicy => ({
  saveData: useSyncExternalStore(subscribeConnection, isDataSaved),
  reducedMotion: useMediaQuery("(prefers-reduced-motion: reduce)"),
});

interface Connection extends EventTarget {
  readonly saveData?: boolean;
}

/** Not every web view tells of it. */
const connection = (): Connection | undefined => (navigator as { readonly connection?: Connection }).connection;

const isDataSaved = (): boolean => connection()?.saveData === true;

const subscribeConnection = (onChange: () => void): (() => void) => {
  const current = connection();
  current?.addEventListener("change", onChange);
  return () => current?.removeEventListener("change", onChange);
};
