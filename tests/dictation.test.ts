/*
 * Presses the microphone button in the running app and checks what reaches the draft, and that the
 * microphone is let go however dictation ends. One phone and its account serve all the tests.
 * `begin` stores the settings, restarts the app, types a draft and then wraps the page's audio
 * functions, so it must come before anything else that patches the page. The handle that it
 * returns tells `record` how much sound was heard, and the endings whether the tracks have
 * stopped.
 */
import type { Page } from "playwright-core";
import { afterAll, afterEach, beforeAll, expect, test } from "vitest";
import { openWorld, type Phone, type World } from "./whole-app.ts";

let world: World;
let phone: Phone;
beforeAll(async () => {
  world = await openWorld();
  phone = await world.openPhone();
  await phone.signIn("New account");
});
// A fault without a limit would otherwise go on to refuse or cut the connections of the next test.
afterEach(() => world.network.faults.clear());
afterAll(() => world?.close());

const field = () => phone.page.getByRole("textbox", { name: "Message" });
const microphone = () => phone.page.locator(".composer-dictation");
const phase = (name: string) => phone.page.locator(`[data-dictation-phase=${name}]`).waitFor();

/** Starts the app anew with these settings and a draft, and notes every microphone that it opens and what it hears. */
const begin = async (dictationModel: string | null, dictationProviderId: string | null = null) => {
  await phone.page.evaluate((patch) => api.settings.set(patch), { dictationModel, dictationProviderId });
  await phone.restart();
  await field().fill("Dear Mei");
  // Tracks cannot be copied out of the page, so a handle is returned, through which later calls
  // read their present state.
  return phone.page.evaluateHandle(() => {
    const tracks: MediaStreamTrack[] = [];
    const heard = { seconds: 0 };
    const { start } = MediaRecorder.prototype;
    // Counts each chunk that holds data as one full slice: with slices of 250 ms, six chunks make
    // 1.5 seconds.
    MediaRecorder.prototype.start = function (sliceMs = 0) {
      this.addEventListener("dataavailable", ({ data }) => {
        if (data.size > 0) heard.seconds += sliceMs / 1_000;
      });
      start.call(this, sliceMs);
    };
    globalThis.AudioWorkletNode = class extends AudioWorkletNode {
      constructor(context: BaseAudioContext, name: string) {
        super(context, name);
        // Takes the bytes as 16-bit samples: 9,600 bytes at 48,000 Hz are 4,800 samples, or 0.1
        // seconds. Being a listener, it leaves any `onmessage` of the app in place.
        this.port.addEventListener("message", ({ data }) => {
          if (data.bytes) heard.seconds += data.bytes.byteLength / 2 / context.sampleRate;
        });
      }
    };
    // Bound, because the browser's method throws when it is called without its object.
    const open = navigator.mediaDevices.getUserMedia.bind(navigator.mediaDevices);
    navigator.mediaDevices.getUserMedia = async (wanted) => {
      const stream = await open(wanted);
      tracks.push(...stream.getTracks());
      return stream;
    };
    return { tracks, heard };
  });
};

const record = (audio: Awaited<ReturnType<typeof begin>>, seconds: number): Promise<void> =>
  expect.poll(() => audio.evaluate(({ heard }) => heard.seconds)).toBeGreaterThanOrEqual(seconds);

const sample = /^Dear Mei\nThis is a/;

test.each([
  { service: "built-in, live", model: null, path: "/dictation/live" },
  { service: "built-in, recorded", model: "gpt-transcribe", path: "/dictation" },
  { service: "own key, live", model: "gpt-live-transcribe", path: "/realtime?", own: true },
  { service: "own key, recorded", model: "gpt-transcribe", path: "/audio/transcriptions", own: true },
])("$service: what is said comes into the draft", async ({ model, path, own = false }) => {
  const key = "sk-nobody-may-read-this";
  const provider = { type: "openai", name: "Mine", apiKey: key, models: ["gpt-6-luna"] } as const;
  const id = own ? await phone.page.evaluate(async (given) => (await api.provider.save(given)).id, provider) : null;
  const audio = await begin(model, id);
  // Emptied in place, so that the check at the end covers the dictation and not the saving and
  // restarting before it.
  phone.printed.length = 0;
  await microphone().click();
  await phase("recording");
  // Live text shows up while recording. A recorded file is sent after the second press, so there
  // the test waits for enough sound instead.
  if (path.includes("/live") || path.includes("/realtime"))
    await expect.poll(() => field().inputValue()).toMatch(sample);
  else await record(audio, 1.5);
  await microphone().click();
  await phase("idle");
  expect(await field().inputValue()).toMatch(sample);
  expect(world.network.faults.received({ path })).not.toEqual([]);
  expect(phone.printed.filter((line) => /sk-|ek_|eyJ/.test(line))).toEqual([]);
});

test("a word can be corrected while more is being said", async () => {
  await begin(null);
  await microphone().click();
  await expect.poll(() => field().inputValue()).toMatch(sample);
  await field().evaluate((element: HTMLTextAreaElement) => {
    element.focus();
    element.setSelectionRange("Dear Mei\nThis".length, "Dear Mei\nThis".length);
  });
  for (const letter of "!?!") {
    const { length } = await field().inputValue();
    await phone.page.keyboard.press(letter);
    // The key itself adds one character, and anything beyond that is dictated. From a length of 30
    // the key makes 31, so 32 or more shows that speech still arrives between the letters.
    await expect.poll(async () => (await field().inputValue()).length).toBeGreaterThan(length + 1);
  }
  await microphone().click();
  await phase("idle");
  expect(await field().inputValue()).toMatch(/^Dear Mei\nThis!\?! is a sample text/);
});

/**
 * One way for dictation to stop. Without `draft`, just the typed words may remain; without
 * `banner`, no alert may show; with `from` set to "permission", the test does not wait for the
 * recording phase.
 */
interface Ending {
  readonly ending: string;
  readonly model?: string;
  /** Comes before the press. */
  readonly prepare?: (page: Page) => unknown;
  readonly from?: "permission" | "recording";
  readonly end: (page: Page) => unknown;
  readonly draft?: RegExp;
  readonly banner?: string;
}

const recorded = { model: "gpt-transcribe" };
const pressAgain = () => microphone().click();
const pressEscape = (page: Page) => page.keyboard.press("Escape");
const nothing = () => undefined;

const endings: readonly Ending[] = [
  { ending: "Escape", end: pressEscape },
  { ending: "Escape while recording a file", ...recorded, end: pressEscape },
  {
    ending: "the app in the background",
    end: (page) =>
      page.evaluate(() => {
        // Shadows the getter of the prototype, and comes before the event so that its listeners
        // find the page hidden.
        Object.defineProperty(document, "hidden", { configurable: true, value: true });
        document.dispatchEvent(new Event("visibilitychange"));
      }),
  },
  { ending: "another mode", end: (page) => page.getByRole("button", { name: "Agent", exact: true }).click() },
  {
    ending: "a microphone that goes away",
    end: (page) => page.evaluate(() => window.dispatchEvent(new Event("unplug"))),
    prepare: (page) =>
      page.evaluate(() => {
        // This is the arrow function that `begin` put in, so it needs no binding, and the track is
        // still noted there.
        const open = navigator.mediaDevices.getUserMedia;
        navigator.mediaDevices.getUserMedia = async (wanted) => {
          const stream = await open(wanted);
          const [track] = stream.getTracks();
          // The event alone leaves the track "live", so the "ended" that the test looks for must
          // come from the app stopping it.
          window.addEventListener("unplug", () => track?.dispatchEvent(new Event("ended")));
          return stream;
        };
      }),
    draft: sample,
  },
  {
    ending: "a service that refuses the connection",
    prepare: () => world.network.faults.add({ match: { path: "/dictation/live" }, response: { status: 503 } }),
    from: "permission",
    end: nothing,
    banner: "Live dictation could not connect",
  },
  {
    ending: "a connection that breaks",
    prepare: () => world.network.faults.add({ match: { path: "/dictation/live" }, cutAfterBytes: 200 }),
    end: nothing,
    draft: sample,
    banner: "The connection for live dictation was lost",
  },
  {
    ending: "a recording that cannot be written down",
    ...recorded,
    prepare: () => world.network.faults.add({ match: { path: "/dictation" }, response: { status: 503 } }),
    end: pressAgain,
    banner: "Built-in dictation is not available at the moment",
  },
  {
    ending: "permission that comes after the user gave up",
    prepare: (page) =>
      page.evaluate(() => {
        const open = navigator.mediaDevices.getUserMedia;
        navigator.mediaDevices.getUserMedia = async (wanted) => {
          // Marks that the app has asked, so that `end` can give up first and permit afterwards.
          // The stream that then comes late must still be stopped.
          document.body.dataset.asked = "";
          await new Promise((done) => window.addEventListener("permit", done));
          return open(wanted);
        };
      }),
    from: "permission",
    end: async (page) => {
      await page.locator("body[data-asked]").waitFor();
      await pressAgain();
      await page.evaluate(() => window.dispatchEvent(new Event("permit")));
    },
  },
  { ending: "another account", end: () => phone.signIn("New account", "add-account"), draft: /^$/ },
];

test.each(endings)("$ending: the microphone is released, and what was typed stays", async (given) => {
  const { page } = phone;
  const audio = await begin(given.model ?? null);
  await given.prepare?.(page);
  await microphone().click();
  if (given.from !== "permission") await phase("recording");
  if (given.model) await record(audio, 0.25);
  else if (given.from !== "permission") await expect.poll(() => field().inputValue()).toMatch(sample);
  await given.end(page);
  await phase("idle");
  // A single entry means that the microphone was opened once, and "ended" that it was released.
  await expect
    .poll(() => audio.evaluate(({ tracks }) => tracks.map(({ readyState }) => readyState)))
    .toEqual(["ended"]);
  await expect.poll(() => field().inputValue()).toMatch(given.draft ?? /^Dear Mei\s?$/);
  if (given.banner) await page.getByRole("alert").getByText(given.banner).waitFor();
  else expect(await page.getByRole("alert").count()).toBe(0);
});

test("a refused microphone is told, and another press asks again", async () => {
  await begin(null);
  await phone.page.evaluate(() => {
    navigator.mediaDevices.getUserMedia = () =>
      Promise.reject(new DOMException("Permission denied", "NotAllowedError"));
  });
  for (const _ of [1, 2]) {
    await microphone().click();
    await phone.page.getByRole("alert").getByText("No access to the microphone.").waitFor();
    await phase("idle");
  }
  expect(await field().inputValue()).toBe("Dear Mei");
});
