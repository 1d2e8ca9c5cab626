import { updateFailures } from "#engine/language/failures/update-failures.ts";
import { releaseRepositoryPath, repositoryHosts, siteUrl } from "#engine/shared/build-settings.ts";
import { createError } from "#engine/shared/failures.ts";
import { isPlainObject } from "#engine/shared/plain-data.ts";
import { parseUrl } from "#engine/shared/public-urls.ts";

export interface UpdateInfo {
  readonly platform: UpdatePlatform;
  readonly currentVersion: string;
  readonly latestVersion: string;
  readonly available: boolean;
  readonly releaseUrl: string;
  readonly assetName: string | null;
  readonly downloadUrl: string | null;
  readonly checksumUrl: string | null;
  readonly installMode: "android-native" | "release-page";
}

export type UpdatePlatform = "android" | "ios";

/** What a phone can use of a release, which has files for computers too. */
const phoneFiles = {
  android: { name: /^Mossferry-(\d+\.\d+\.\d+)-android\.apk$/, installMode: "android-native" },
  ios: { name: /^Mossferry-(\d+\.\d+\.\d+)-ios-simulator\.zip$/, installMode: "release-page" },
} as const;

/** Finds the newest file for the platform. One without a checksum file beside it does not count. */
export const parseUpdateFeed = (feed: unknown, platform: UpdatePlatform, currentVersion: string): UpdateInfo => {
  if (!isPlainObject(feed)) throw createError(updateFailures.feedInvalid);
  const releaseUrl = normalizeReleaseUrl(feed.html_url);
  if (!releaseUrl) throw createError(updateFailures.releasePageInvalid);

  const { name: namePattern, installMode } = phoneFiles[platform];
  const assets = parseReleaseAssets(feed.assets);
  const candidates = assets.flatMap(({ name, downloadUrl }) => {
    const version = namePattern.exec(name)?.[1];
    const checksumUrl = assets.find((other) => other.name === `${name}.sha256`)?.downloadUrl;
    return version && checksumUrl ? { version, assetName: name, downloadUrl, checksumUrl } : [];
  });
  const newest = candidates.find(({ version }) => !candidates.some((other) => isNewerVersion(other.version, version)));
  return {
    platform,
    currentVersion,
    latestVersion: newest?.version ?? currentVersion,
    available: newest !== undefined && isNewerVersion(newest.version, currentVersion),
    releaseUrl,
    assetName: newest?.assetName ?? null,
    downloadUrl: newest?.downloadUrl ?? null,
    checksumUrl: newest?.checksumUrl ?? null,
    installMode,
  };
};

interface ReleaseAsset {
  readonly name: string;
  readonly downloadUrl: string;
}

const parseReleaseAssets = (assets: unknown): readonly ReleaseAsset[] =>
  (Array.isArray(assets) ? assets : []).flatMap((asset: unknown) => {
    if (!isPlainObject(asset)) return [];
    const { name, size } = asset;
    const downloadUrl = normalizeReleaseUrl(asset.browser_download_url);
    const bytes = typeof size === "string" ? Number(size) : size;
    const isWhole = Number.isSafeInteger(bytes) && Number(bytes) > 0;
    return typeof name === "string" && downloadUrl && isWhole ? { name, downloadUrl } : [];
  });

/** The address of a release page or file of ours; null for any other, wherever a feed may point. */
export const normalizeReleaseUrl = (value: unknown): string | null => {
  const url = typeof value === "string" ? parseUrl(value) : null;
  // No name and password, no query and no fragment.
  if (url?.protocol !== "https:" || url.href !== url.origin + url.pathname || url.port) return null;
  const isOurs =
    url.host === repositoryHosts.github.web
      ? url.pathname.startsWith(releaseRepositoryPath)
      : url.origin === siteUrl && sitePaths.test(url.pathname);
  return isOurs ? url.href : null;
};

const sitePaths = /^\/(?:downloads\/|releases\/download\/v\d+\.\d+\.\d+\/Mossferry-[\w.-]+)$/;

/** Whether the first is newer. A text that is no version never is. */
export const isNewerVersion = (version: string, than: string): boolean => {
  const [one, other] = [parseVersion(version), parseVersion(than)];
  const place = one && other ? one.findIndex((number, index) => number !== other[index]) : -1;
  return place >= 0 && Number(one?.[place]) > Number(other?.[place]);
};

/** Major, minor and patch. What follows "-" or "+" does not count. */
const parseVersion = (version: string): readonly number[] | null =>
  /^v?(\d+)\.(\d+)\.(\d+)(?:[-+].*)?$/.exec(version)?.slice(1).map(Number) ?? null;
