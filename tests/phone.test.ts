/*
 * Tests the emulated phone itself, by running a small page with Capacitor's plugins in a real
 * browser. One network, one page build and one phone server serve nearly everything, and each
 * `openPhone` call takes a new browser context, which makes it a separate phone. Code given to
 * `evaluate` runs in the page; its listeners push what they hear to `packages.heard`, and the test
 * polls that list from outside. Requests to world.mossferry.test end in the `world` host, where
 * the path decides the kind of answer.
 */
import { mkdtemp, rm } from "node:fs/promises";
import { request } from "node:http";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { fileURLToPath } from "node:url";
import type { Browser, Page } from "playwright-core";
import { build } from "vite";
import { afterAll, beforeAll, expect, onTestFinished, test } from "vitest";
import type { EmulatedHost } from "#emulators/network/emulated-host.ts";
import { type EmulatedNetwork, serveNetwork } from "#emulators/network/serve-network.ts";
import type { PhoneSetup } from "#emulators/phone/emulated-phone.ts";
import { type PhoneServer, startPhone } from "#emulators/phone/start-phone.ts";
import { launchBrowser } from "./browser.ts";
import { stretchTimers } from "./stretch-timers.ts";

let browser: Browser;
let network: EmulatedNetwork;
let phone: PhoneServer;
/**
 * Holds the built page and the phones' data, and is removed at the end.
 */
let folder: string;

/** The responses below that are still open. */
const streams: WritableStreamDefaultWriter<Uint8Array>[] = [];

/** A host without a word on cross-origin requests, except below /open. */
const world: EmulatedHost = {
  name: "world",
  origins: ["https://world.mossferry.test"],
  handle: async (request) => {
    const { pathname, searchParams } = new URL(request.url);
    // A promise that never settles keeps the request open without an answer.
    if (pathname.startsWith("/silent")) return await new Promise(() => undefined);
    const allowed = pathname.startsWith("/open") ? { "access-control-allow-origin": "*" } : undefined;
    if (pathname === "/start") {
      const next = `https://world.mossferry.test/authorize?state=${searchParams.get("state")}`;
      return new Response(`<!doctype html><title>Sign in</title><a href="${next}">Go on</a>`, {
        headers: { "content-type": "text/html" },
      });
    }
    if (pathname === "/authorize") {
      const location = `mossferry://auth/callback?code=1&state=${searchParams.get("state")}`;
      return new Response(null, { status: 302, headers: { location } });
    }
    if (pathname === "/open/stream") {
      // The writer is kept in `streams`, so a test decides when each piece goes out. The response
      // stays open until that writer is closed.
      const { readable, writable } = new TransformStream<Uint8Array>();
      streams.push(writable.getWriter());
      return new Response(readable, { headers: { ...allowed, "content-type": "text/event-stream" } });
    }
    if (pathname === "/open/notes") return new Response("Notes from afar", { headers: allowed });
    // Bytes are answered as decimal numbers, such as "0 128 255", so that no text decoding on the
    // way back can blur what arrived.
    if (pathname === "/bytes") return new Response(new Uint8Array(await request.arrayBuffer()).join(" "));
    // A header that was not sent is undefined here, and JSON leaves it out. That is how a test
    // sees that a request had no origin.
    const { origin, authorization } = Object.fromEntries(request.headers);
    return Response.json(
      { method: request.method, body: await request.text(), origin, authorization },
      { headers: allowed },
    );
  },
};

beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), "mossferry-phone-"));
  const page = join(folder, "page");
  // The page is built once, without the project's own Vite configuration, and later served from
  // the folder by more than one phone server.
  await build({
    configFile: false,
    root: fileURLToPath(new URL("phone-page", import.meta.url)),
    logLevel: "error",
    build: { outDir: page, minify: false },
  });
  network = await serveNetwork([world]);
  // Port 0 lets the system pick a free one, so addresses must be taken from `phone.url`. The
  // network has to be running first because the phone is given it.
  phone = await startPhone({ port: 0, network, dataFolder: join(folder, "phones"), page: { folder: page } });
  browser = await launchBrowser();
});

afterAll(async () => {
  // The question marks let the clean-up go on when the set-up failed half-way. The folder goes
  // last, after the phone that keeps its data there has closed.
  await browser?.close();
  await phone?.close();
  await network?.close();
  await rm(folder, { recursive: true, force: true });
});

/** A phone of its own, with the packages' page open. */
const openPhone = async (query = "", setup: PhoneSetup = {}): Promise<Page> => {
  const context = await browser.newContext();
  // An init script runs before the page's own scripts, so the setup is already there when the
  // phone starts.
  await context.addInitScript((given) => {
    window.emulatedPhoneSetup = given;
  }, setup);
  const page = await context.newPage();
  await page.goto(phone.url + query);
  // `packages` is set by the page's last statement; before that, a test's first call could find
  // nothing.
  await page.waitForFunction(() => "packages" in globalThis);
  return page;
};

test("secure storage and databases outlive a reload, and belong to one phone", async () => {
  const page = await openPhone();
  const written = await page.evaluate(async () => {
    const { SecureStorage, openDatabase } = packages;
    await SecureStorage.setKeyPrefix("mossferry_");
    await SecureStorage.setItem("session", "plain text");
    const database = await openDatabase("mossferry");
    await database.execute("CREATE TABLE notes (id TEXT PRIMARY KEY, size INTEGER);");
    const set = [1, 2].map((size) => ({ statement: "INSERT INTO notes VALUES (?, ?)", values: [`n${size}`, size] }));
    // The flag runs both inserts as one transaction.
    await database.executeSet(set, true);
    return [packages.Capacitor.getPlatform(), packages.Capacitor.isNativePlatform()];
  });
  expect(written).toEqual(["android", true]);

  // A reload starts the page's code afresh, so the key prefix and the database connection have to
  // be set up again before reading. The keys come back without the prefix.
  const readAll = () =>
    page.evaluate(async () => {
      const { SecureStorage, openDatabase } = packages;
      await SecureStorage.setKeyPrefix("mossferry_");
      const database = await openDatabase("mossferry");
      // A missing table is turned into "none", so lost data shows up in the comparison and not as
      // an exception.
      const { values } = await database.query("SELECT * FROM notes ORDER BY id").catch(() => ({ values: "none" }));
      return [await SecureStorage.getItem("session"), await SecureStorage.keys(), values];
    });
  await page.reload();
  expect(await readAll()).toEqual([
    "plain text",
    ["session"],
    [
      { id: "n1", size: 1 },
      { id: "n2", size: 2 },
    ],
  ]);

  const other = await openPhone();
  expect(await other.evaluate(() => packages.SecureStorage.getItem("session"))).toBeNull();
});

test("signing in through the system browser brings the app's link back and closes the tab", async () => {
  const page = await openPhone();
  const start = "https://world.mossferry.test/start?state=abc";
  await page.evaluate(async () => {
    const { App, Browser, heard } = packages;
    await App.addListener("appUrlOpen", ({ url }) => heard.push(url));
    await App.addListener("appStateChange", ({ isActive }) => heard.push(isActive));
    await Browser.addListener("browserFinished", () => heard.push("finished"));
    // As the app does with its own windows.
    window.open = (url) => {
      // The app's own `window.open` leads back to the plugin. A phone that opened its tab through
      // the page's version would therefore call itself without end.
      void Browser.open({ url: String(url) });
      return null;
    };
  });
  // Waiting for the tab starts together with opening it, or the event could pass unheard.
  const [tab] = await Promise.all([
    page.waitForEvent("popup"),
    page.evaluate((url) => packages.Browser.open({ url }), start),
  ]);
  // Set up before the click, since the redirect may close the tab at once.
  const closed = tab.waitForEvent("close");
  await tab.getByText("Go on").click();
  await closed;
  // The order is part of the promise: the app goes to the background, receives the link, comes
  // back to the front, and only then hears that the browser is finished.
  await expect
    .poll(() => page.evaluate(() => packages.heard))
    .toEqual([false, "mossferry://auth/callback?code=1&state=abc", true, "finished"]);
});

test("native requests know no cross-origin limits and answer whole; the web view's own do, and stream", async () => {
  const page = await openPhone();
  const answers = await page.evaluate(async () => {
    const address = "https://world.mossferry.test";
    const headers = { authorization: "Bearer key", "content-type": "application/json" };
    // Here `fetch` is the native road and `CapacitorWebFetch` the web view's own. The addresses at
    // the end of the list show that a native POST keeps its URL, while a GET passes through an
    // interceptor address on the phone's own origin.
    const posted = await fetch(`${address}/closed`, { method: "POST", headers, body: '{"text":"é"}' });
    const read = await fetch(`${address}/closed?a=b`, { headers });
    const own = await CapacitorWebFetch(`${address}/open/echo`);
    // `/closed` sends no cross-origin header, so the web view's own request must fail where the
    // native ones were answered.
    const refused = await CapacitorWebFetch(`${address}/closed`).catch((error: Error) => error.message);
    return [await posted.json(), await read.json(), await own.json(), refused, posted.url, read.url, own.url];
  });
  expect(answers).toEqual([
    { method: "POST", body: '{"text":"é"}', authorization: "Bearer key" },
    { method: "GET", body: "", authorization: "Bearer key" },
    { method: "GET", body: "", origin: phone.url },
    "Failed to fetch",
    "https://world.mossferry.test/closed",
    `${phone.url}/_capacitor_http_interceptor_?u=${encodeURIComponent("https://world.mossferry.test/closed?a=b")}`,
    "https://world.mossferry.test/open/echo",
  ]);

  await page.evaluate(() => {
    const read = async (request: typeof fetch): Promise<void> => {
      const { body } = await request("https://world.mossferry.test/open/stream");
      for await (const piece of body ?? []) packages.heard.push(new TextDecoder().decode(piece));
    };
    // Neither reading is awaited, because they end only when the test closes the streams.
    void read(CapacitorWebFetch);
    void read(fetch);
  });
  const heard = () => page.evaluate(() => packages.heard);
  // Both requests must have reached the host before anything is written, or one of them would miss
  // the first piece.
  await expect.poll(() => streams.length).toBe(2);
  const pieces = ["one ", "two ", "three"];
  for (const [index, piece] of pieces.entries()) {
    for (const stream of streams) void stream.write(new TextEncoder().encode(piece));
    // After the first round the list must be just "one ", after the second "one " and "two ". Only
    // the web view's reader may add to it yet, and waiting each time keeps two pieces from
    // arriving as one.
    await expect.poll(heard).toEqual(pieces.slice(0, index + 1));
  }
  for (const stream of streams) void stream.close();
  // Closing lets the native answer end, and it then arrives in a single piece.
  await expect.poll(heard).toEqual([...pieces, "one two three"]);
});

test("native requests carry files and forms whole, and ruin other bytes as a phone does", async () => {
  const page = await openPhone();
  const sent = await page.evaluate(async () => {
    // 128 and 255 are not valid UTF-8 on their own, so they reveal any step that treats the bytes
    // as text.
    const bytes = new Uint8Array([0, 128, 255, 10]);
    const file = new File([bytes], "attachment");
    const form = new FormData();
    form.append("name", "Ä");
    form.append("file", file);
    const post = async (body: BodyInit, type?: string) => {
      // A form gets no content type from here, because the browser has to write one that names the
      // form's boundary.
      const headers = type ? { "content-type": type } : undefined;
      const answer = await fetch("https://world.mossferry.test/bytes", {
        method: "POST",
        body,
        ...(headers && { headers }),
      });
      return await answer.text();
    };
    return [await post(file, "image/png"), await post(bytes, "application/octet-stream"), await post(form)];
  });
  // The file arrives untouched. In the plain bytes, 128 and 255 have each become 239 191 189, the
  // UTF-8 form of the replacement character, while 0 and 10 survive.
  expect(sent.slice(0, 2)).toEqual(["0 128 255 10", "0 239 191 189 239 191 189 10"]);
  const form = Buffer.from(sent[2]?.split(" ").map(Number) ?? []).toString("latin1");
  expect(form).toContain('name="name"\r\n\r\nÃ\u0084\r\n');
  expect(form).toContain("binary\r\n\r\n\u0000\u0080ÿ\n\r\n");
});

test("requests that are never answered hold up neither others nor the storage", async () => {
  const page = await openPhone();
  const done = await page.evaluate(async () => {
    const address = "https://world.mossferry.test";
    // Eight of each kind is more than the six connections that browsers commonly allow to one
    // HTTP/1.1 host, so requests that shared such a limit would block the ones below.
    for (let index = 0; index < 8; index += 1) {
      void fetch(`${address}/silent/${index}`).catch(() => undefined);
      void fetch(`${address}/silent/${index}`, { method: "POST", body: "?" }).catch(() => undefined);
      void CapacitorWebFetch(`${address}/silent/${index}`).catch(() => undefined);
    }
    // One request for each road: native, the web view's own, and the page's files. The storage
    // call comes while all of them are under way.
    const answers = [fetch(`${address}/closed`), CapacitorWebFetch(`${address}/open/echo`), fetch("/index.html")];
    await packages.SecureStorage.setItem("key", "text");
    return (await Promise.all(answers)).map(({ status }) => status);
  });
  expect(done).toEqual([200, 200, 200]);
});

test("pages from elsewhere get nothing, under whatever name they ask", async () => {
  const page = await openPhone();
  const { port } = new URL(phone.url);
  // What a browser sends when someone follows a link from another site, which must work. The frame
  // and the form differ from it in one point each and must be refused.
  const link = { "sec-fetch-site": "cross-site", "sec-fetch-mode": "navigate", "sec-fetch-dest": "document" };
  const attempts: readonly {
    readonly name: string;
    readonly method?: string;
    readonly headers: Record<string, string>;
  }[] = [
    { name: "another site's script", headers: { "sec-fetch-site": "cross-site", "sec-fetch-mode": "no-cors" } },
    { name: "a frame", headers: { ...link, "sec-fetch-dest": "iframe" } },
    { name: "a form", method: "POST", headers: link },
    { name: "a name that points here", headers: { host: `evil.example:${port}` } },
  ];
  for (const { name, headers, method } of attempts) {
    expect(await statusOf(`${phone.url}/`, headers, method), name).toBe(403);
  }
  expect(await statusOf(`${phone.url}/`, link), "a link").toBe(200);
  const native = `${phone.url}/_capacitor_http_interceptor_?u=${encodeURIComponent("https://world.mossferry.test/closed")}`;
  // The native road is closed to a foreign origin, and also to a request that says nothing about
  // where it comes from.
  expect(await statusOf(native, { origin: "https://evil.example" })).toBe(403);
  expect(await statusOf(native, {})).toBe(403);

  // The stranger is given the phone's real id, so a refusal cannot come from a wrong one. Its page
  // is on the network's address, which is another origin.
  const id = await page.evaluate(() => localStorage.getItem("emulated-phone-id"));
  const stranger = await (await browser.newContext()).newPage();
  await stranger.goto(network.url);
  for (const path of [`/_phone/native?id=${id}`, "/"]) {
    const reached = await stranger.evaluate(
      (address) =>
        new Promise((done) => {
          const attempt = new WebSocket(address);
          attempt.onopen = () => done("open");
          attempt.onerror = () => done("refused");
        }),
      phone.url.replace("http", "ws") + path,
    );
    // The path is compared along with the result, so a failure names the address that let the
    // stranger in.
    expect([path, reached]).toEqual([path, "refused"]);
  }
});

/**
 * Uses Node's own `request`, which sends the headers as given, even Host, which `fetch` does not
 * let callers set. A connection error rejects, so it cannot pass for a status.
 */
const statusOf = (
  url: string,
  headers: Readonly<Record<string, string>>,
  method = "GET",
): Promise<number | undefined> =>
  new Promise((done, failed) => {
    request(url, { headers, method }, (response) => {
      // The body is of no interest but must be read off, or the response would hold on to its
      // connection.
      response.resume();
      done(response.statusCode);
    })
      .on("error", failed)
      .end();
  });

test("an iPhone and a plain browser stay what they are", async () => {
  const iphone = await openPhone("/?phone=ios", { insets: { top: 47 } });
  // The second visit has no query, yet the phone must still be an iPhone: the choice outlasts the
  // address that made it.
  await iphone.goto(phone.url);
  const seen = await iphone.evaluate(async () => {
    const { App, Capacitor, LocalNotifications, registerPlugin } = packages;
    const safeArea = registerPlugin<{ getInsets(): Promise<unknown> }>("SafeAreaBridge");
    const posted = await fetch("https://world.mossferry.test/closed", { method: "POST", body: "text" });
    return [
      Capacitor.getPlatform(),
      document.documentElement.dataset.firstScript,
      await safeArea.getInsets(),
      (await posted.json()).body,
      await App.minimizeApp().catch(({ code }) => code),
      await LocalNotifications.createChannel({ id: "a", name: "A" }).catch(({ code }) => code),
    ];
  });
  // Only the top inset was given, and the others are filled in with 0. The last two calls belong
  // to Android, so an iPhone must answer them with an error code.
  expect(seen).toEqual([
    "ios",
    "ios",
    { top: 47, right: 0, bottom: 0, left: 0 },
    "text",
    "UNIMPLEMENTED",
    "UNIMPLEMENTED",
  ]);

  // The wait for the file chooser is in place before the picker is called, and `picking` stays
  // pending until a file is set.
  const choosing = iphone.waitForEvent("filechooser");
  const picking = iphone.evaluate(() =>
    packages
      .registerPlugin<{ pick(options: object): Promise<unknown> }>("AttachmentFilePicker")
      .pick({ pdfOnly: true }),
  );
  await (await choosing).setFiles({ name: "a.pdf", mimeType: "application/pdf", buffer: Buffer.from([0, 255]) });
  // The contents come back in base64: the bytes 0 and 255 make "AP8=".
  expect(await picking).toEqual({ files: [{ name: "a.pdf", type: "application/pdf", data: "AP8=" }] });

  // Without a phone, neither of the emulator's globals may be there. The request goes to `/open`,
  // since an ordinary browser keeps its cross-origin limits.
  const plain = await openPhone("/?phone=none");
  const looks = await plain.evaluate(async () => [
    packages.Capacitor.getPlatform(),
    "emulatedPhone" in window || "CapacitorWebFetch" in window,
    (await fetch("https://world.mossferry.test/open/echo")).status,
  ]);
  expect(looks).toEqual(["web", false, 200]);
});

test("the app follows back presses, minimising, links and notifications", async () => {
  const page = await openPhone("/?link=mossferry%3A%2F%2Fopen%2Fcard", { notifications: "prompt" });
  await page.evaluate(async () => {
    const { App, LocalNotifications, PushNotifications, heard } = packages;
    await App.addListener("appUrlOpen", ({ url }) => heard.push(url));
    await App.addListener("appStateChange", ({ isActive }) => heard.push(isActive));
    await App.addListener("backButton", () => App.minimizeApp());
    await LocalNotifications.addListener("localNotificationActionPerformed", ({ actionId, notification }) =>
      heard.push([actionId, notification.extra]),
    );
    await PushNotifications.addListener("registration", ({ value }) => heard.push(value));
    await PushNotifications.addListener("pushNotificationActionPerformed", ({ notification }) =>
      heard.push(notification.data),
    );
  });
  // Waits until the list equals the events exactly, in order, and then empties it, so that each
  // step starts from nothing and an extra event is not overlooked.
  const hears = async (...events: readonly unknown[]): Promise<void> => {
    await expect.poll(() => page.evaluate(() => packages.heard)).toEqual(events);
    await page.evaluate(() => packages.heard.splice(0));
  };
  await hears("mossferry://open/card");
  expect(await page.evaluate(() => packages.App.getLaunchUrl())).toEqual({ url: "mossferry://open/card" });

  await page.evaluate(() => {
    location.hash = "footnote";
  });
  // A new hash makes a history entry whose state is null. Going back waits until that entry has
  // been given a state.
  await page.waitForFunction(() => history.state !== null);
  await page.goBack();
  const cover = page.getByText("The app is in the background");
  // The back press minimised the app through the listener above, and clicking the cover brings it
  // to the front again, hence false and then true.
  await cover.click();
  await hears(false, true);

  await stretchTimers(page, 6_000);
  await page.evaluate(() =>
    packages.LocalNotifications.schedule({
      notifications: [{ id: 7, title: "Done", body: "It is", extra: { card: 1 } }],
    }),
  );
  await page.getByText("It is").click();
  await hears(["tap", { card: 1 }]);

  await page.evaluate(() => packages.PushNotifications.register());
  // The token is not known beforehand, so only the length can be awaited. Taking it out with
  // `splice` also leaves the list empty for the last check.
  await expect.poll(() => page.evaluate(() => packages.heard.length)).toBe(1);
  const [token] = await page.evaluate(() => packages.heard.splice(0));
  await page.evaluate(() => window.emulatedPhone.setActive(false));
  expect(phone.push("unknown", { data: {} })).toBe(false);
  // `push` tells whether the token belongs to a phone. This message arrives in the background, and
  // tapping it must deliver its data before the app becomes active.
  expect(phone.push(String(token), { title: "Answer", body: "Read it", data: { nodeId: "n1" } })).toBe(true);
  await page.getByText("Read it").click();
  await hears(false, { nodeId: "n1" }, true);
});

test("tests can slow, fail and silence any call, and cut the network", async () => {
  const failure = { message: "An OS error occurred (-1)", code: "osError" };
  // The first rule is used up by one read, the second answers after an hour with a made-up
  // version, and the third never answers.
  const rules = [
    { plugin: "SecureStorage", method: "internalGetItem", times: 1, fail: failure },
    { plugin: "App", method: "getInfo", delayMs: 3_600_000, result: { version: "9.9.9" } },
    { plugin: "App", method: "getState", hang: true as const },
  ];
  const page = await openPhone("", { rules });
  // With the page's clock under the test's control, the hour passes in one jump.
  await page.clock.install();
  const read = () => page.evaluate(() => packages.SecureStorage.getItem("key").catch(({ code }) => code));
  const heard = () => page.evaluate(() => packages.heard);
  await page.evaluate(() => {
    const { App, heard } = packages;
    void App.getInfo().then(({ version }) => heard.push(version));
    void App.getState().then((state) => heard.push(state));
  });
  // The entries are awaited from left to right: the first read fails, the second finds nothing
  // stored, and neither held-up call has been heard from.
  expect([await read(), await read(), await heard()]).toEqual(["osError", null, []]);
  await page.clock.fastForward(3_600_000);
  await expect.poll(heard).toEqual(["9.9.9"]);

  const offline = await page.evaluate(async () => {
    window.emulatedPhone.setOnline(false);
    const request = (init: RequestInit) =>
      fetch("https://world.mossferry.test/closed", init).then(
        () => "answered",
        ({ message, code }) => code ?? message,
      );
    // Offline, the GET fails with a browser's message and the native POST with a plugin's error
    // code, so `code` is preferred where there is one.
    return [navigator.onLine, await request({}), await request({ method: "POST", body: "text" })];
  });
  expect(offline).toEqual([false, "Failed to fetch", "UnknownHostException"]);
  // Both reads are counted, including the one that a rule made fail.
  expect(await page.evaluate(() => window.emulatedPhone.calls("SecureStorage").length)).toBe(2);
});

test("a connection that breaks reaches the page as a failure, and nobody repeats the request", async () => {
  const page = await openPhone();
  const askEach = () =>
    page.evaluate(async () => {
      const address = "https://world.mossferry.test/open/echo";
      const asks = [fetch(address), fetch(address, { method: "POST", body: "a" }), CapacitorWebFetch(address)];
      return await Promise.all(
        asks.map((ask) =>
          ask.then(
            ({ status }) => status,
            () => "broken",
          ),
        ),
      );
    });
  // Many good rounds come first, so that the break can hit connections already in use; browsers
  // may quietly repeat a request when a reused connection drops.
  for (let times = 0; times < 20; times += 1) expect(await askEach()).toEqual([200, 200, 200]);
  // Three faults for three requests. A repeated request would use up a second fault and leave
  // another one answered, so "broken" three times means that each was sent once.
  network.faults.add({ match: { path: "/open/echo" }, drop: "before", times: 3 });
  expect(await askEach()).toEqual(["broken", "broken", "broken"]);
  expect(await askEach()).toEqual([200, 200, 200]);
});

test("a phone that was off starts the app anew, with its data", async () => {
  // The data folder is shared by both starts, which is what lets the second find what the first
  // stored. The page is the one already built.
  const options = { network, dataFolder: join(folder, "restarted"), page: { folder: join(folder, "page") } };
  const first = await startPhone({ ...options, port: 0 });
  const page = await (await browser.newContext()).newPage();
  await page.goto(first.url);
  await page.waitForFunction(() => "packages" in globalThis);
  await page.evaluate(() => packages.SecureStorage.setItem("key", "kept"));
  await first.close();
  await page.getByText("The phone is off").waitFor();
  // The same port keeps the page's address, so the tab that is still open can find the phone
  // again.
  const second = await startPhone({ ...options, port: Number(new URL(first.url).port) });
  onTestFinished(() => second.close());
  // Nothing here reloads the tab; the phone must bring the app back by itself. `packages` alone
  // could be left over from before, so the cover must be gone as well.
  await page.waitForFunction(() => "packages" in globalThis && !document.querySelector("emulated-phone"));
  expect(await page.evaluate(() => packages.SecureStorage.getItem("key"))).toBe("kept");
});

test("a phone is shown by one tab at a time", async () => {
  const first = await openPhone();
  // A second page in the same context shares its storage and is therefore the same phone.
  const second = await first.context().newPage();
  await second.goto(phone.url);
  // Opening the second tab has taken the phone from the first. Clicking the message takes it back,
  // after which the second must show the same message.
  await first.getByText("This phone is open in another tab").click();
  await first.waitForFunction(() => "packages" in globalThis);
  expect(await first.evaluate(() => packages.SecureStorage.getItem("key"))).toBeNull();
  await second.getByText("This phone is open in another tab").waitFor();
});

test("a downloaded file is checked, saved and shown in a tab", async () => {
  const page = await openPhone();
  const [tab, refused] = await Promise.all([
    page.waitForEvent("popup"),
    page.evaluate(async () => {
      type Files = Record<"save" | "open", (options: unknown) => Promise<{ uri: string }>>;
      const files = packages.registerPlugin<Files>("FileDownloadBridge");
      const url = "https://world.mossferry.test/open/notes";
      // Size and checksum are worked out from the same address that the phone will download, so
      // they fit what it receives.
      const bytes = await (await CapacitorWebFetch(url)).arrayBuffer();
      const sha256 = new Uint8Array(await crypto.subtle.digest("SHA-256", bytes)).toHex();
      const file = { requestId: "r1", url, name: "a/notes.txt", size: bytes.byteLength, sha256 };
      // 64 zeros have the right length for a SHA-256 but do not match the file, so saving must
      // fail. The message is caught here to let the proper download follow.
      const refused = await files.save({ ...file, sha256: "0".repeat(64) }).catch(({ message }) => message);
      const { uri } = await files.save(file);
      await files.open({ uri });
      return refused;
    }),
  ]);
  expect(refused).toBe("File checksum mismatch");
  expect(await tab.locator("body").textContent()).toBe("Notes from afar");
});
