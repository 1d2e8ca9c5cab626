import { updateFailures } from "#engine/language/failures/update-failures.ts";
import type { Platform } from "#engine/platform/platform.ts";
import { timeoutSignal } from "#engine/shared/async.ts";
import { clientVersion, siteUrl } from "#engine/shared/build-settings.ts";
import { createError } from "#engine/shared/failures.ts";
import { plainObjectFrom } from "#engine/shared/plain-data.ts";
import { parseUpdateFeed, type UpdateInfo } from "./release-feed.ts";

export const updateRequestMs = 15_000;

/** Asks the product's site for the newest version. Test builds have none. */
export const checkForUpdate = async (phone: Pick<Platform, "name" | "app">): Promise<UpdateInfo> => {
  const currentVersion = (await phone.app?.version()) ?? clientVersion;
  const platform = phone.name === "ios" ? "ios" : "android";
  if (currentVersion.endsWith("-test")) return withoutUpdates(platform, currentVersion);

  // The page's own fetch, which the phone answers itself: the site lets no other origin read what it holds.
  const response = await fetch(`${siteUrl}/updates/latest.json`, {
    headers: { accept: "application/json" },
    signal: timeoutSignal(updateRequestMs),
  });
  if (!response.ok) throw createError(updateFailures.checkFailed, { status: response.status });
  return parseUpdateFeed(plainObjectFrom(await response.text()), platform, currentVersion);
};

const withoutUpdates = (platform: UpdateInfo["platform"], version: string): UpdateInfo => ({
  platform,
  currentVersion: version,
  latestVersion: version,
  available: false,
  releaseUrl: "",
  assetName: null,
  downloadUrl: null,
  checksumUrl: null,
  installMode: "release-page",
});
