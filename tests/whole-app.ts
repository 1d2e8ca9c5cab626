import { mkdtemp, readdir, readFile, rm } from "node:fs/promises";
import { createRequire } from "node:module";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type axe from "axe-core";
import type { Browser, Page } from "playwright-core";
import { createBackend, type EmulatedBackend } from "#emulators/backend/backend-host.ts";
import { type Computer, type ComputerOptions, startComputer } from "#emulators/computer/computer.ts";
import { signInComputer } from "#emulators/computer/computer-account.ts";
import { createModelHost } from "#emulators/models/model-host.ts";
import type { EmulatedHost } from "#emulators/network/emulated-host.ts";
import { type EmulatedNetwork, serveNetwork } from "#emulators/network/serve-network.ts";
import { startPhone } from "#emulators/phone/start-phone.ts";
import type { PickedAttachment } from "#engine/context/attachments/attachment-store.ts";
import type { SendRequest } from "#engine/host/api/data/node-api.ts";
import type { NodeDeltaEvent } from "#engine/shared/event-hub.ts";
import { launchBrowser } from "./browser.ts";
import { builtPage } from "./built-page.ts";

/** The built app with everything around it, on as many phones as a test wants. */
export interface World {
  readonly backend: EmulatedBackend;
  readonly network: EmulatedNetwork;
  /** Where any browser finds a phone; "?phone=ios" makes it an iPhone. */
  readonly phoneUrl: string;
  /** A new phone, or with "none" a plain browser, on which the app has just started. */
  openPhone(kind?: "android" | "ios" | "none", device?: Device): Promise<Phone>;
  /** A new computer with agents, which is signed in to this person's account. */
  openComputer(person: Person, options?: Omit<ComputerOptions, "account" | "folder">): Promise<Computer>;
  close(): Promise<void>;
}

export interface Device {
  readonly screen?: keyof typeof screens;
  readonly theme?: "dark" | "light";
  readonly locale?: string;
  /** Someone new, to whom the app shows itself at the first start. */
  readonly guided?: boolean;
}

/** One is worked by thumb, the other by mouse and keys. */
export const screens = {
  phone: { viewport: { width: 390, height: 844 }, hasTouch: true, isMobile: true },
  wide: { viewport: { width: 1280, height: 860 } },
} as const;

export type Person = Awaited<ReturnType<EmulatedBackend["auth"]["accounts"]["create"]>>;

/** Fast, but still piece by piece. */
const pace = { firstMs: 20, searchMs: 20, activityMs: 20, charactersPerSecond: 1_000 };

export const openWorld = async (...otherHosts: readonly EmulatedHost[]): Promise<World> => {
  const folder = await mkdtemp(join(tmpdir(), "mossferry-app-"));
  const page = { folder: await builtPage(join(folder, "page")) };
  const backend = await createBackend({ pace });
  const network = await serveNetwork([backend, createModelHost({ pace, standsInForVendors: true }), ...otherHosts]);
  const phones = join(folder, "phones");
  const server = await startPhone({ port: 0, network, dataFolder: phones, page });
  backend.notices.pushService = server.push;
  let browser: Promise<Browser> | undefined;
  const computers: Computer[] = [];
  return {
    backend,
    network,
    phoneUrl: server.url,
    openPhone: async (kind = "android", { screen = "wide", theme = "dark", locale = "en-US", guided = false } = {}) => {
      browser ??= launchBrowser();
      const storageState = guided ? undefined : { cookies: [], origins: [withoutGuide(server.url)] };
      const page = await (await browser).newPage({ ...screens[screen], colorScheme: theme, locale, storageState });
      await page.addInitScript(removeNewerFeatures);
      const phone = new Phone(page, phones);
      await phone.page.goto(`${server.url}/?phone=${kind}`);
      await phone.started();
      return phone;
    },
    openComputer: async (person, options) => {
      const account = signInComputer(backend, person);
      const home = join(folder, `computer-${computers.length}`);
      const computer = await startComputer({ pace, ...options, account, folder: home });
      computers.push(computer);
      return computer;
    },
    close: async () => {
      await (await browser)?.close();
      for (const computer of computers) await computer.close();
      await server.close();
      await network.close();
      await rm(folder, { recursive: true });
    },
  };
};

/** Leaves the page without what the oldest web views lack that the build still promises to run in. */
const removeNewerFeatures = (): void => {
  const newer: readonly (readonly [owner: object, ...names: readonly PropertyKey[]])[] = [
    [AbortSignal, "any"],
    [Promise, "try", "withResolvers"],
    [Array, "fromAsync"],
    [Object, "groupBy"],
    [Map, "groupBy"],
    [Set.prototype, "union", "intersection", "difference", "symmetricDifference", "isSubsetOf", "isSupersetOf"],
    [Object.getPrototypeOf(Object.getPrototypeOf([].values())), "map", "filter", "take", "drop", "flatMap", "toArray"],
    [ReadableStream, "from"],
    [ReadableStream.prototype, "values", Symbol.asyncIterator],
    [Uint8Array, "fromBase64", "fromHex"],
    [Uint8Array.prototype, "toBase64", "toHex"],
  ];
  for (const [owner, ...names] of newer) for (const name of names) Reflect.deleteProperty(owner, name);
};

/** What the page has stored where its guide for newcomers was closed before. */
const withoutGuide = (url: string) => ({
  origin: new URL(url).origin,
  localStorage: [{ name: "mossferry.onboarding.v2", value: "dismissed" }],
});

export interface Message extends Omit<SendRequest, "attachments"> {
  /** What the user picks to go with it. */
  readonly files?: readonly { readonly name: string; readonly mimeType: string; readonly buffer: Buffer }[];
}

/** The app on one phone, and its user, who reaches everything through `api` as the interface does. */
export class Phone {
  readonly page: Page;
  /** All that the app has written to the console, and its uncaught errors. */
  readonly printed: string[] = [];
  readonly #phones: string;

  constructor(page: Page, phones: string) {
    this.page = page;
    this.#phones = phones;
    page.on("console", (message) => this.printed.push(message.text()));
    page.on("pageerror", (error) => this.printed.push(`Uncaught: ${error.message}`));
  }

  async started(): Promise<void> {
    await this.page.waitForFunction(() => "api" in globalThis);
  }

  async restart(): Promise<void> {
    await this.page.reload();
    await this.started();
  }

  /** Signs in through the browser, with the account that is shown there under this name. */
  async signIn(account: string, mode: "sign-in" | "add-account" = "sign-in"): Promise<void> {
    const [tab] = await Promise.all([
      this.page.waitForEvent("popup"),
      this.page.evaluate((wanted) => api.auth.startBrowserLogin(false, "en", wanted), mode),
    ]);
    const closed = tab.waitForEvent("close");
    await tab.getByRole("button", { name: account }).click();
    await closed;
    // While another account comes on screen, nobody gets an answer.
    await this.page.waitForFunction(() =>
      api.auth.status().then(
        ({ loginPending }) => !loginPending,
        () => false,
      ),
    );
  }

  /** Sends a message, follows the answer as it comes in, and tells how it ended. */
  async ask({ files = [], ...message }: Message) {
    if (files.length > 0) this.page.once("filechooser", (chooser) => chooser.setFiles(files));
    return await this.page.evaluate(
      async ({ withFiles, ...request }) => {
        const picked = withFiles ? (await api.attachment.pick("file")).files : [];
        const attachments = picked.filter((file): file is PickedAttachment => file.kind !== "file");
        const pieces: NodeDeltaEvent[] = [];
        const thoughts: NodeDeltaEvent[] = [];
        api.events.onNodeDelta((event) => pieces.push(event));
        api.events.onNodeReasoningDelta((event) => thoughts.push(event));
        const ended = new Set<string>();
        let wake = (): void => undefined;
        const end = ({ nodeId }: { readonly nodeId: string }): void => {
          ended.add(nodeId);
          wake();
        };
        api.events.onNodeDone(end);
        api.events.onNodeError(end);

        const { nodeId } = await api.node.send({ ...request, attachments });
        while (!ended.has(nodeId)) {
          await new Promise<void>((done) => {
            wake = done;
          });
        }
        const textOf = (events: readonly NodeDeltaEvent[]): readonly string[] =>
          events.flatMap((event) => (event.nodeId === nodeId ? event.chunk : []));
        const card = (await api.node.tree(request.canvasId)).find(({ id }) => id === nodeId);
        if (!card) throw new Error("The card is gone");
        return { card, text: textOf(pieces), thoughts: textOf(thoughts) };
      },
      { ...message, withFiles: files.length > 0 },
    );
  }

  /** Every canvas of the account on screen, with its cards. */
  async workspace() {
    return await this.page.evaluate(async () => {
      await api.sync.now();
      const canvases = await api.canvas.list();
      return await Promise.all(canvases.map(async (canvas) => ({ ...canvas, cards: await api.node.tree(canvas.id) })));
    });
  }

  /** What an automatic check finds seriously wrong with the screen as it is, one line for each element. */
  async accessibilityFaults(): Promise<readonly string[]> {
    await this.page.evaluate(await readFile(createRequire(import.meta.url).resolve("axe-core/axe.min.js"), "utf8"));
    return await this.page.evaluate(async () => {
      // What is still fading in would be judged as it is halfway.
      const fading = document
        .getAnimations()
        .filter(({ effect, playState }) => playState === "running" && effect?.getComputedTiming().endTime !== Infinity);
      await Promise.allSettled(fading.map(({ finished }) => finished));
      const { violations } = await (globalThis as unknown as { axe: typeof axe }).axe.run({
        resultTypes: ["violations"],
      });
      return violations
        .filter(({ impact }) => impact === "serious" || impact === "critical")
        .flatMap(({ id, nodes }) => nodes.map(({ target, failureSummary }) => `${id} at ${target}: ${failureSummary}`));
    });
  }

  /** What the phone keeps of the app outside the page, by file name. */
  async files(): Promise<ReadonlyMap<string, string>> {
    const id = await this.page.evaluate(() => localStorage.getItem("emulated-phone-id"));
    const folder = join(this.#phones, id ?? "");
    const entries = await readdir(folder, { recursive: true, withFileTypes: true });
    const files = entries.filter((entry) => entry.isFile());
    const texts = await Promise.allSettled(
      files.map(async ({ name, parentPath }) => [name, await readFile(join(parentPath, name), "latin1")] as const),
    );
    // A file that the phone has put away since it was listed is none of them.
    return new Map(texts.flatMap((text) => (text.status === "fulfilled" ? [text.value] : [])));
  }

  /** What the page itself keeps in the browser. */
  async pageStorage(): Promise<string> {
    const kept = await this.page.context().storageState({ indexedDB: true });
    return JSON.stringify([kept, await this.page.evaluate(() => ({ ...sessionStorage }))]);
  }
}
