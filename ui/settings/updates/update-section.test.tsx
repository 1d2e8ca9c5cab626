// @vitest-environment happy-dom
import { act, cleanup, render, screen } from "@testing-library/react";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { UpdateInstallResult } from "#engine/host/updates/install-update.ts";
import type { UpdateInfo } from "#engine/host/updates/release-feed.ts";
import type { UpdateProgressState } from "#engine/host/updates/update-progress.ts";
import { setLanguage } from "#engine/language/language-store.ts";
import { UpdateSection } from "./update-section.tsx";

/**
 * The answer most tests start from; the iPhone test spreads it and changes a few fields.
 */
const newer: UpdateInfo = {
  platform: "android",
  installMode: "android-native",
  available: true,
  releaseUrl: "https://mossferry.test/",
  currentVersion: "1.8.2",
  latestVersion: "1.9.0",
  assetName: "a.apk",
  downloadUrl: "a",
  checksumUrl: "b",
};

/**
 * The stubbed api reads these three at each call, so a test can change an answer while the section
 * is on screen.
 */
let info: UpdateInfo;
let progress: UpdateProgressState | null;
let install: () => Promise<UpdateInstallResult>;

beforeEach(() => {
  // Has to come before the render, so that the shortest check time and the pauses between polls
  // run on the fake clock.
  vi.useFakeTimers();
  setLanguage("en");
  info = newer;
  progress = null;
  install = async () => ({ action: "android-download-started", version: "1.9.0" });
  // `install` is wrapped in a function of its own; passed directly, a later assignment in a test
  // would have no effect.
  const update = { check: vi.fn(async () => info), install: () => install(), progress: async () => progress };
  vi.stubGlobal("api", { update });
});
afterEach(() => {
  // Unmounts first, while the fake clock and the stubbed api are still in place for whatever the
  // section does on its way out.
  cleanup();
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

/**
 * Runs inside `act`, so the state changes set off by timers and promises are rendered before the
 * test reads the page.
 */
const after = (milliseconds: number): Promise<void> =>
  act(async () => void (await vi.advanceTimersByTimeAsync(milliseconds)));
const open = async (): Promise<void> => {
  render(<UpdateSection />);
  // Longer than the 600 ms a check lasts at least, so the buttons are free again afterwards.
  await after(700);
};
const press = async (name: string): Promise<void> => {
  screen.getByRole("button", { name }).click();
  // No time passes, but promises that are already settled get to run their follow-ups.
  await after(0);
};
const isEnabled = (name: string): boolean => !screen.getByRole<HTMLButtonElement>("button", { name }).disabled;
const text = (): string => document.body.textContent ?? "";

test("a check shows for a moment, however quick the answer is", async () => {
  render(<UpdateSection />);
  // The answer is there at once, yet the button stays disabled until 600 ms are over: 500 here and
  // 100 below.
  await after(500);
  expect(isEnabled("Checking…")).toBe(false);
  await after(100);
  expect([isEnabled("Check now"), isEnabled("Download and update")]).toEqual([true, true]);
  expect(text()).toContain("Current：v1.8.2New version：v1.9.0");
  expect(text()).toContain("Check complete. A new version is available.");
});

test("a download is followed to its end, and one that the phone gave up can be begun again", async () => {
  await open();
  await press("Download and update");
  progress = { phase: "downloading", downloadedBytes: 5_242_880, totalBytes: 10_485_760 };
  await after(300);
  expect([isEnabled("Updating…"), text()]).toEqual([false, expect.stringContaining("50%5.0 / 10.0 MB")]);
  // Without a total there is no percentage, so only the amount already loaded is told.
  progress = { phase: "downloading", downloadedBytes: 5_242_880 };
  await after(300);
  expect(text()).toContain("Downloaded 5.0 MB");
  // The message is already in the state, but it is held back while the progress shows work.
  expect(text()).not.toContain("Android is handling the update");

  // The first empty answer leaves the button disabled, the second in a row frees it. With no
  // progress left to show, the message appears.
  progress = null;
  await after(300);
  expect(isEnabled("Updating…")).toBe(false);
  await after(300);
  expect([isEnabled("Download and update"), isEnabled("Check now")]).toEqual([true, true]);
  expect(text()).toContain("Android is handling the update");
});

test("a failure is told where it happened, and not when the section is opened later", async () => {
  // This error is reported before any work was seen here, so it is dropped as old news.
  progress = { phase: "error", error: "ENOSPC" };
  await open();
  expect(text()).not.toContain("Update failed");
  install = () => Promise.reject(new Error("更新校验文件与 APK 不匹配"));
  await press("Download and update");
  expect(screen.getByRole("alert").textContent).toBe("The checksum file does not belong to the APK");
  // The same kind of report now counts, because an installation has been started in this section.
  progress = { phase: "error", error: "EACCES: permission denied" };
  await after(300);
  expect(text()).toContain("Update failedUpdate failed: permission to access");
  expect(isEnabled("Download and update")).toBe(true);
});

test("an iPhone is led to the release page; without anything newer there is nothing to install", async () => {
  info = { ...newer, platform: "ios", installMode: "release-page" };
  install = async () => ({ action: "release-opened", version: "1.9.0" });
  await open();
  await press("View release");
  expect(text()).toContain("The current iOS build is simulator-only.");

  // The section still holds the earlier answer, so the button is there to press. The "up-to-date"
  // outcome starts a new check, which brings this answer and takes the button away.
  info = { ...info, available: false };
  install = async () => ({ action: "up-to-date", version: "1.9.0" });
  await press("View release");
  // Keeps the polls in line with the outcome; a null answer would clear the finished progress from
  // the page.
  progress = { phase: "done" };
  await after(700);
  expect([text(), screen.queryByRole("button", { name: "View release" })]).toEqual([
    expect.stringContaining("Already up to date100%Check complete. You are up to date."),
    null,
  ]);
});

test("nobody is asked any more once the section is closed", async () => {
  await open();
  cleanup();
  // Begins to count only after the unmount; at one poll every 300 ms, the 3,000 ms below would
  // leave room for several.
  const ask = vi.spyOn(api.update, "progress");
  await after(3_000);
  expect(ask).not.toHaveBeenCalled();
});
