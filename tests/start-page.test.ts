/*
 * Checks how the built page starts: what it shows before its modules have run, how it copes
 * without storage, database or interface code, and how it keeps a phone's bars in step. There are
 * two ways in. openPage serves the built files through Playwright's routing, so that a test can
 * withhold some of them or prepare the storage, while the tests with a phone kind load the page
 * from the emulator's server. Both share the browser and the build from beforeAll, and looksOf
 * condenses a page into one object to compare.
 */
import { existsSync } from "node:fs";
import { mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { Browser, BrowserContextOptions, Page } from "playwright-core";
import { afterAll, beforeAll, expect, onTestFinished, test } from "vitest";
import { type PhoneServer, startPhone } from "#emulators/phone/start-phone.ts";
import { launchBrowser } from "./browser.ts";
import { builtPage } from "./built-page.ts";

/** The page must run from any folder of any server. */
const address = "http://localhost/some/folder/";

let browser: Browser;
let phone: PhoneServer;
let dataFolder: string;
let pageFolder: string;

// The order matters: the page is built into the data folder first, since the phone's server is
// given the finished folder. Port 0 lets the system pick a free port, which the tests read from
// phone.url.
beforeAll(async () => {
  browser = await launchBrowser();
  dataFolder = await mkdtemp(join(tmpdir(), "phones-"));
  pageFolder = await builtPage(join(dataFolder, "page"));
  phone = await startPhone({ port: 0, dataFolder, page: { folder: pageFolder } });
});

afterAll(async () => {
  await browser.close();
  await phone.close();
  await rm(dataFolder, { recursive: true });
});

interface Visit {
  readonly options?: BrowserContextOptions;
  readonly stored?: Readonly<Record<string, string>>;
  /** Runs in the page before its own scripts. */
  readonly before?: () => void;
  /** The files that do not arrive. */
  readonly missing?: RegExp;
}

/**
 * With every script file withheld, what is left to see comes from index.html itself, which is how
 * the tests look at the moment before the app's code.
 */
const modules = /\.js$/;
/**
 * Tested against a path relative to the address as well as a full URL. The leading slash means
 * that the file has to lie in a subfolder, as in "assets/mount-x.js".
 */
const interfaceCode = /\/mount-.*\.js$/;

/**
 * Each call makes a context of its own, so no storage carries over from one visit to the next.
 * Routes and init scripts are set before goto, or the first load would miss them.
 */
const openPage = async ({ options, stored = {}, before, missing }: Visit): Promise<Page> => {
  const context = await browser.newContext(options);
  await context.route(`${address}**`, (route) => {
    // The address itself leaves an empty name and becomes "index.html"; the address followed by
    // "assets/a.js" becomes "assets/a.js".
    const name = route.request().url().slice(address.length) || "index.html";
    const path = join(pageFolder, name);
    // Without a missing pattern, the optional call gives undefined and every existing file is
    // served. A file that is not in the build is aborted like a withheld one.
    return existsSync(path) && !missing?.test(name) ? route.fulfill({ path }) : route.abort();
  });
  // The items travel as an argument because the function runs in the page and cannot see this
  // scope. With nothing stored the loop never touches localStorage, so a visit with forbidStorage
  // does not fail here.
  await context.addInitScript((items) => {
    for (const [key, value] of Object.entries(items)) localStorage.setItem(key, value);
  }, stored);
  if (before) await context.addInitScript(before);
  const page = await context.newPage();
  await page.goto(address);
  return page;
};

/**
 * Reads everything in one evaluate, so the values belong to the same moment. In theme, a data
 * attribute that is not set reads as "undefined" and an unset colour scheme as nothing.
 */
const looksOf = (page: Page) =>
  page.evaluate(() => {
    const root = document.documentElement;
    return {
      text: document.getElementById("root")?.textContent,
      lang: root.lang,
      theme: `${root.dataset.themePreference} ${root.dataset.theme} ${root.style.colorScheme}`,
      ground: getComputedStyle(document.body).backgroundColor,
      phoneBar: document.querySelector<HTMLMetaElement>('meta[name="theme-color"]')?.content,
    };
  });

const signInScreen = (page: Page) => page.getByRole("heading", { name: "Your next idea starts here" });

/**
 * The ground is a computed style and so comes back as rgb(), while phoneBar is the meta tag's text
 * as written. In the dark the two are different colours; in the light, 250 is fa and they agree.
 */
const dark = { ground: "rgb(15, 23, 42)", phoneBar: "#09090b" };
const light = { ground: "rgb(250, 250, 250)", phoneBar: "#fafafa" };
const chinese = { text: "正在初始化 Mossferry…", lang: "zh-CN" };
const english = { text: "Starting Mossferry…", lang: "en" };

// Each row gives the visit, the exact looks and the entire storage afterwards. Later spreads win,
// so a row can take over a language's looks and replace only its text.
test.each<{ name: string; visit: Visit; looks: object; keeps: object }>([
  {
    name: "a first start follows the phone",
    visit: { options: { locale: "zh-TW", colorScheme: "light" } },
    looks: { ...chinese, ...light, theme: "system light light" },
    keeps: { "mossferry.language": "zh-CN" },
  },
  {
    name: "stored choices win over the phone",
    visit: {
      options: { locale: "zh-CN", colorScheme: "light" },
      stored: { "mossferry.language": "en", "mossferry.theme": "dark" },
    },
    looks: { ...english, ...dark, theme: "dark dark dark" },
    keeps: { "mossferry.language": "en", "mossferry.theme": "dark" },
  },
  {
    name: "an unknown language under the former key is kept and passed over",
    visit: { options: { locale: "en-GB", colorScheme: "dark" }, stored: { "plumwick.language": "fr" } },
    looks: { ...english, ...dark, theme: "system dark dark" },
    keeps: { "mossferry.language": "fr", "plumwick.language": "fr" },
  },
  {
    name: "a phone that is too old to run it learns so",
    visit: {
      options: { locale: "en-US", colorScheme: "dark" },
      // Taking away this one method is enough to make a current browser count as too old.
      before: () => Reflect.deleteProperty(String.prototype, "toWellFormed"),
    },
    looks: { ...english, ...dark, text: expect.stringContaining("iOS 16.4"), theme: "system dark dark" },
    keeps: { "mossferry.language": "en" },
  },
])("before the app's code runs: $name", async ({ visit, looks, keeps }) => {
  const page = await openPage({ ...visit, missing: modules });
  expect(await looksOf(page)).toEqual(looks);
  // Spreading turns the storage into a plain object, so a key that is not expected fails the test
  // too.
  expect(await page.evaluate(() => ({ ...localStorage }))).toEqual(keeps);
});

const forbidStorage = (): void => {
  Object.defineProperty(window, "localStorage", {
    // Throws on the mere reading of window.localStorage, before any of its methods can be called.
    get: () => {
      throw new DOMException("Storage is off", "SecurityError");
    },
  });
};

test("without storage the page starts dark and Chinese, and the app still follows the phone", async () => {
  const options = { locale: "en-US", colorScheme: "light" } as const;
  const early = await openPage({ options, before: forbidStorage, missing: modules });
  // No preference has been noted and no colour scheme set, hence the "undefined" and the space at
  // the end.
  expect(await looksOf(early)).toEqual({ ...chinese, ...dark, theme: "undefined dark " });

  // The same visit with its modules: now the language and colours come from the phone, although
  // nothing can be stored.
  const page = await openPage({ options, before: forbidStorage });
  await signInScreen(page).waitFor();
  expect(await looksOf(page)).toMatchObject({ ...light, lang: "en", theme: "system light light" });
});

test("the interface is fetched while the database opens, and its loss is a failed start", async () => {
  const options = { locale: "en-US" };
  const neverOpen = (): void => {
    // A bare EventTarget never fires success or error, so whoever waits for this database waits
    // forever.
    indexedDB.open = () => new EventTarget() as IDBOpenDBRequest;
  };
  const waiting = await openPage({ options, before: neverOpen });
  const fetched = () => waiting.evaluate(() => performance.getEntriesByType("resource").map(({ name }) => name));
  await expect.poll(fetched).toContainEqual(expect.stringMatching(interfaceCode));
  // The boot text is still there, which shows that the fetch did not wait for the database.
  expect(await looksOf(waiting)).toMatchObject(english);

  // Here only the interface's file is lost; the other modules arrive and can report the failure.
  const failing = await openPage({ options, missing: interfaceCode });
  expect(await failing.getByRole("main").innerText()).toMatch(
    /^Mossferry failed to start\s+A part of the app could not be loaded\. Close the app and open it again\.$/,
  );
});

test.each([
  { kind: "none", mark: "mobile", zooms: true },
  { kind: "android", mark: "android", zooms: false, bars: { statusBar: "LIGHT", navigationBar: "light" } },
  { kind: "ios", mark: "ios", zooms: false, bars: { statusBar: "LIGHT", keyboard: "LIGHT" } },
])("the page knows its phone, and the phone's bars follow the page: $kind", async ({ kind, mark, zooms, bars }) => {
  const page = await browser.newPage({ locale: "en-US", colorScheme: "dark" });
  const faults: string[] = [];
  // Listens before the page loads, so that faults during the start are counted as well.
  page.on("pageerror", (error) => faults.push(error.message));
  await page.goto(`${phone.url}/?phone=${kind}`);
  await signInScreen(page).waitFor();
  expect(await looksOf(page)).toMatchObject({ phoneBar: dark.phoneBar, lang: "en", theme: "system dark dark" });
  expect(
    await page.evaluate(() => [
      document.documentElement.dataset.mossferryPlatform,
      document.querySelector<HTMLMetaElement>('meta[name="viewport"]')?.content,
    ]),
  ).toEqual([mark, `width=device-width, initial-scale=1.0, ${zooms ? "" : "maximum-scale=1.0, "}viewport-fit=cover`]);

  // The scheme changes under a running page: the preference stays "system" while the theme it
  // leads to turns light.
  await page.emulateMedia({ colorScheme: "light" });
  await expect.poll(() => looksOf(page)).toMatchObject({ ...light, theme: "system light light" });
  if (bars) await expect.poll(() => page.evaluate(() => window.emulatedPhone.deviceState)).toMatchObject(bars);
  await page.setViewportSize({ width: 400, height: 800 });
  // Two frames give the page time to react to its new size. Polling would prove nothing here,
  // since the bars already had the expected state before the resize.
  await page.evaluate(() => new Promise((done) => requestAnimationFrame(() => requestAnimationFrame(done))));
  if (bars) expect(await page.evaluate(() => window.emulatedPhone.deviceState)).toMatchObject(bars);
  expect(faults).toEqual([]);
});

test.each(["none", "android", "ios"])(
  "a workspace that does not open says so in place of the boot text: %s",
  async (kind) => {
    const page = await browser.newPage({ locale: "en-US" });
    await page.addInitScript(() => {
      const message = "<b>本机数据</b> cannot be opened";
      // The native plugin and IndexedDB fail with the same message, so the test holds for each
      // kind, whichever of them it opens.
      window.emulatedPhoneSetup = { rules: [{ plugin: "CapacitorSQLite", method: "open", fail: { message } }] };
      indexedDB.open = () => {
        throw new Error(message);
      };
    });
    await page.goto(`${phone.url}/?phone=${kind}`);
    const screen = page.locator("#root > main.mobile-bootstrap.mobile-bootstrap--error");
    expect(await screen.locator("strong").innerText()).toBe("Mossferry failed to start");
    // The tags appear as letters, so the message has been inserted as text and not as HTML.
    expect(await screen.locator("p").innerText()).toBe("<b>本机数据</b> cannot be opened");
    expect(await page.locator("#root > *").count()).toBe(1);
  },
);

test("the page starts from its sources too, as it is being written", async () => {
  const server = await startPhone({ port: 0, dataFolder, page: "development" });
  // Registered straight after the start, so the server is closed even when a later step fails.
  onTestFinished(() => server.close());
  const page = await browser.newPage({ locale: "en-US" });
  await page.goto(server.url);
  await signInScreen(page).waitFor();
});
