/*
 * Turns the result of an update check into one action, tried from top to bottom: nothing to do,
 * open the release page, open the file's address, or hand the file to the phone's own downloader.
 * Each branch demands only the fields that it uses.
 */
import { updateFailures } from "#engine/language/failures/update-failures.ts";
import type { Platform } from "#engine/platform/platform.ts";
import { requireValue } from "#engine/shared/async.ts";
import { createError, failureText } from "#engine/shared/failures.ts";
import { readChecksum } from "./checksum-file.ts";
import type { UpdateInfo } from "./release-feed.ts";

export interface UpdateInstallResult {
  readonly action: "up-to-date" | "download-opened" | "android-download-started" | "release-opened";
  /**
   * The installed version for "up-to-date", the offered one for every other action.
   */
  readonly version: string;
}

type Installer = Pick<Platform, "updates" | "openExternalUrl">;

/** Begins the installation in the platform's way. Android gets no file without the digest that it must have. */
export const installUpdate = async (info: UpdateInfo, phone: Installer): Promise<UpdateInstallResult> => {
  const { latestVersion: version } = info;
  if (!info.available) return { action: "up-to-date", version: info.currentVersion };
  if (info.installMode === "release-page") {
    await openPage(phone, requireValue(info.releaseUrl, failureText(updateFailures.releasePageMissing)));
    return { action: "release-opened", version };
  }

  const url = requireValue(info.downloadUrl, failureText(updateFailures.downloadMissing));
  // A browser comes this far too, since the check treats every platform but iOS as Android.
  if (!phone.updates) {
    await openPage(phone, url);
    return { action: "download-opened", version };
  }
  const name = requireValue(info.assetName, failureText(updateFailures.fileNameMissing));
  const checksumUrl = requireValue(info.checksumUrl, failureText(updateFailures.checksumMissing));
  // The digest is read before downloadApk is called, so a checksum file that fails to load or
  // names another file rejects here and no download starts.
  await phone.updates.downloadApk({ url, expectedSha256: await readChecksum(checksumUrl, name) });
  return { action: "android-download-started", version };
};

const openPage = async (phone: Installer, url: string): Promise<void> => {
  if (!(await phone.openExternalUrl(url))) throw createError(updateFailures.popUpBlocked);
};
