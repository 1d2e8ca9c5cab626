/*
 * Drives the update API from check to installation against an emulated backend, with the global
 * fetch replaced by an in-process network, and calls the parsers of feeds, addresses, versions and
 * checksum files directly. The backend and the network are shared, so a test sets the latest
 * version or a fault for itself and a hook undoes both afterwards. openPhone makes a new platform
 * at each call, which records what would be opened or downloaded.
 */
import { afterAll, afterEach, beforeAll, expect, test, vi } from "vitest";
import { createBackend, type EmulatedBackend } from "#emulators/backend/backend-host.ts";
import { createNetwork, type InProcessNetwork } from "#emulators/network/in-process-network.ts";
import { createBrowserPlatform } from "#engine/platform/browser-platform.ts";
import type { Platform } from "#engine/platform/platform.ts";
import { clientVersion, releaseRepositoryPath, siteUrl } from "#engine/shared/build-settings.ts";
import { createUpdateApi } from "../api/update-api.ts";
import { parseChecksumFile } from "./checksum-file.ts";
import { isNewerVersion, normalizeReleaseUrl, parseUpdateFeed } from "./release-feed.ts";

let backend: EmulatedBackend;
let network: InProcessNetwork;
beforeAll(async () => {
  backend = await createBackend();
  network = createNetwork([backend]);
  vi.stubGlobal("fetch", network.fetch);
});
afterAll(() => network.close());
afterEach(() => {
  network.faults.clear();
  // With the client's own version as the latest, an update exists only in tests that raise it.
  backend.releases.latestVersion = clientVersion;
});

const openPhone = (name: Platform["name"], version = clientVersion) => {
  const browser = createBrowserPlatform();
  const opened: string[] = [];
  const downloadApk = vi.fn(async () => undefined);
  const lifecycle = { version: async () => version } as NonNullable<Platform["app"]>;
  // On "web" app is null, so the check falls back to clientVersion whatever version was passed.
  const platform: Platform = {
    ...browser,
    name,
    app: name === "web" ? null : lifecycle,
    // push returns the new length, so the first address counts as opened (1) and the second as
    // blocked (2).
    openExternalUrl: async (url) => opened.push(url) === 1,
    updates: name === "android" ? { downloadApk, progress: async () => ({ phase: "downloading" }) } : null,
  };
  return { opened, downloadApk, update: createUpdateApi({ platform }) };
};

test("Android downloads the newest file with the digest that it must have, once for two presses", async () => {
  const { update, downloadApk } = openPhone("android");
  expect(await update.install()).toEqual({ action: "up-to-date", version: clientVersion });
  expect(await update.progress()).toEqual({ phase: "done" });

  backend.releases.latestVersion = "10.0.0";
  // The second call comes before the first can settle and joins its promise, hence two equal
  // results but a single download.
  const installs = [update.install(), update.install()];
  expect(await update.progress()).toEqual({ phase: "checking" });
  const started = { action: "android-download-started", version: "10.0.0" };
  expect(await Promise.all(installs)).toEqual([started, started]);
  const url = `${siteUrl}/releases/download/v10.0.0/Mossferry-10.0.0-android.apk`;
  expect(downloadApk.mock.calls).toEqual([[{ url, expectedSha256: expect.stringMatching(/^[0-9a-f]{64}$/) }]]);
  // The local state was cleared when the download was handed over, so this answer is the driver's.
  expect(await update.progress()).toEqual({ phase: "downloading" });
});

test("an iPhone opens the release page, a browser the download unless it blocks the tab", async () => {
  backend.releases.latestVersion = "10.0.0";
  const [phone, browser] = [openPhone("ios"), openPhone("web")];
  expect(await phone.update.install()).toMatchObject({ action: "release-opened" });
  expect(await browser.update.install()).toMatchObject({ action: "download-opened" });
  // The web platform is checked as Android, which is why it opens an APK.
  expect([phone.opened, browser.opened]).toEqual([
    [`${siteUrl}/downloads/`],
    [expect.stringMatching(/-android\.apk$/)],
  ]);
  await expect(browser.update.install()).rejects.toThrow("浏览器阻止了更新页面");
});

test("a connection that breaks is not taken for a fault of the update service", async () => {
  const { update } = openPhone("android");
  network.faults.add({ match: { path: "latest.json" }, times: 1, response: { status: 200, body: "<html>" } });
  await expect(update.check()).rejects.toThrow("更新服务返回了无效数据");
  // The first fault delivers a whole body that is no JSON. Here reading the body fails before
  // anything is parsed, so the error must not blame the service.
  network.faults.add({ match: { path: "latest.json" }, cutAfterBytes: 9 });
  await expect(update.check()).rejects.not.toThrow("更新服务");
});

test("a test build asks nobody", async () => {
  backend.releases.latestVersion = "10.0.0";
  // The suffix "-test" ends the check before its fetch, even with 10.0.0 on offer.
  expect(await openPhone("android", "0.1.0-test").update.check()).toMatchObject({ available: false, releaseUrl: "" });
  expect(network.faults.received()).toEqual([]);
});

test.each([
  ["检查更新失败（HTTP 503）", "latest.json", { status: 503 }],
  ["更新服务返回了无效数据", "latest.json", { status: 200, body: "<title>Hotel Wi-Fi</title>" }],
  ["更新服务返回了无效发布地址", "latest.json", { status: 200, body: { html_url: "https://example.org/" } }],
  ["下载更新校验文件失败（HTTP 404）", ".sha256", { status: 404 }],
  ["更新校验文件过大，已停止下载", ".sha256", { status: 200, body: "0".repeat(1_025) }],
  ["更新校验文件与 APK 不匹配", ".sha256", { status: 200, body: `${"0".repeat(64)}  Other.apk` }],
])("%s: nothing is downloaded", async (message, path, response) => {
  backend.releases.latestVersion = "10.0.0";
  // A fault on the feed ends the check itself. One on the checksum file lets the check find 10.0.0
  // and stops the installation at the digest, for instance with 1,025 bytes where 1,024 are
  // allowed.
  network.faults.add({ match: { path }, response });
  const { update, downloadApk } = openPhone("android");
  await expect(update.install()).rejects.toThrow(message);
  // The failure stays as the local state, so progress gives its message and not the driver's
  // "downloading".
  expect([await update.progress(), downloadApk.mock.calls]).toEqual([{ phase: "error", error: message }, []]);
});

const release = `${siteUrl}/releases/download/v2.0.0/Mossferry-2.0.0-android.apk`;
// The URL parser resolves dots before the path is compared:
// "/releases/download/v2.0.0/../../../other.apk" becomes "/other.apk", which fits no permitted
// path. A port needs its own check, because it is part of the origin as well.
test.each([
  [release, true],
  [`${siteUrl}/downloads/`, true],
  [`https://github.com${releaseRepositoryPath}releases/tag/v2.0.0`, true],
  [`${release}?token=1`, false],
  [`${release}#top`, false],
  [release.replace("https", "http"), false],
  [release.replace(".test", ".test:8443"), false],
  [release.replace("https://", "https://user@"), false],
  [release.replace("www.", "www.evil."), false],
  [`${siteUrl}/releases/download/v2.0.0/../../../other.apk`, false],
  [`https://github.com${releaseRepositoryPath}../other/app.apk`, false],
  ["Mossferry.apk", false],
  [null, false],
])("the release address %s is trusted: %s", (url, trusted) => {
  // The address must come back unchanged. The null row needs the second condition, as null equals
  // null.
  expect(normalizeReleaseUrl(url) === url && url !== null).toBe(trusted);
});

test("the newest file with a checksum counts, and versions are numbers", () => {
  const asset = (name: string, size: unknown = "7") => {
    const version = /\d+\.\d+\.\d+/.exec(name)?.[0];
    return { name, size, browser_download_url: `${siteUrl}/releases/download/v${version}/${name}` };
  };
  const file = (version: string) => `Mossferry-${version}-android.apk`;
  const complete = (version: string) => [asset(file(version)), asset(`${file(version)}.sha256`)];
  // 1.3.0 has no checksum file, 1.4.0 has size 0 and null is no object, so 1.2.9 and 1.2.10
  // remain. Compared as numbers, 10 beats 9, though "1.2.10" sorts before "1.2.9" as text.
  const assets = [...complete("1.2.9"), ...complete("1.2.10"), asset(file("1.3.0")), asset(file("1.4.0"), 0), null];
  const feed = { html_url: `${siteUrl}/downloads/`, assets };
  expect(parseUpdateFeed(feed, "android", "1.2.9")).toMatchObject({ available: true, latestVersion: "1.2.10" });
  expect(parseUpdateFeed(feed, "ios", "1.2.9")).toMatchObject({ available: false, latestVersion: "1.2.9" });
  // "v1.3.0-beta" is read as 1.3.0, "1.3.0+7" equals 1.3.0 and so is not newer, and "2" lacks two
  // of the three numbers.
  expect([
    isNewerVersion("v1.3.0-beta", "1.2.10"),
    isNewerVersion("1.3.0+7", "1.3.0"),
    isNewerVersion("2", "1.0.0"),
  ]).toEqual([true, false, false]);
});

test("a checksum file has one line, as sha256sum writes it", () => {
  const digest = "AB".repeat(32);
  // Capitals, the "*", a blank within the name and the closing line break are all accepted.
  expect(parseChecksumFile(`${digest} *a b.apk\r\n`, "a b.apk")).toBe(digest.toLowerCase());
  expect(() => parseChecksumFile(`${digest}  a.apk\n${digest}  b.apk`, "a.apk")).toThrow("更新校验文件格式无效");
  // A 65th digit stands where a blank must follow, so the pattern fails with the same error as a
  // wrong name.
  expect(() => parseChecksumFile(`${digest}0  a.apk`, "a.apk")).toThrow("更新校验文件与 APK 不匹配");
});
