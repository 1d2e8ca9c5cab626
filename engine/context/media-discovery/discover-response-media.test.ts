/*
 * Runs the whole search for pictures against a network inside the process, with a scripted model
 * in place of a real one. Tests hand `discover` the planner's answers in order, then look at the
 * media, at the prompts the planner got and at the requests the network recorded. The catalogue
 * client keeps answers and its cooldown between runs, so each test starts with a new one, while
 * runs within a test share it on purpose.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { createNetwork } from "#emulators/network/in-process-network.ts";
import { createPictureHost } from "#emulators/web/pictures/picture-host.ts";
import { discoverResponseMedia, type MediaDiscoveryRequest } from "./discover-response-media.ts";
import { Openverse } from "./search/openverse.ts";

const network = createNetwork([createPictureHost()]);
let openverse = new Openverse();

beforeEach(() => {
  openverse = new Openverse();
  // The request carries its own fetch; this one serves code that calls the global.
  vi.stubGlobal("fetch", network.fetch);
  vi.spyOn(console, "warn").mockImplementation(() => undefined);
});

afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
  vi.unstubAllGlobals();
  // The network outlives each test, so a fault without `times` would reach the next one.
  network.faults.clear();
});

/**
 * `more` goes into the subject, not the plan; a test that wants another kind has to overwrite it
 * outside.
 */
const planOf = (entity: string, more: object = {}) =>
  JSON.stringify({ kind: "image", subjects: [{ entity, ...more }] });

/** A run with a model that plans this, one answer after the other, and chooses whatever it is shown. */
const discover = async (plans: readonly string[], more: Partial<MediaDiscoveryRequest> = {}) => {
  const prompts: string[] = [];
  const media = await discoverResponseMedia(
    {
      userMessage: "What does a kingfisher look like?",
      assistantMessage: "The kingfisher is small and blue.",
      mediaRequired: true,
      abortSignal: new AbortController().signal,
      fetch: network.fetch,
      decide: async (prompt) => {
        prompts.push(prompt);
        // The prompt is already stored, so the first call reads plans[0]. Calls beyond the list
        // get an answer that holds no plan.
        return plans[prompts.length - 1] ?? "NONE";
      },
      // Picks each one-digit id that stands right before a title in the prompt: c1 and c2 give
      // "SELECT", a tab and "c1,c2".
      select: async (prompt) => `SELECT\t${(prompt.match(/c\d(?=","title)/g) ?? []).join(",")}`,
      ...more,
    },
    openverse,
  );
  return { media, prompts, titles: media.map(({ title }) => title) };
};

/**
 * Counts requests to the catalogue only; those to the collection have another path.
 */
const searches = () => network.faults.received({ path: "/v1/images/" }).map(({ url }) => new URL(url).searchParams);

test("a free picture is found, with its author and licence, scaled for a phone", async () => {
  // One name with a depiction costs two searches, first with the category and then without it.
  const { media } = await discover([planOf("kingfisher", { depiction: "photograph" })]);
  expect(media[0]).toEqual({
    kind: "image",
    url: expect.stringMatching(/^https:\/\/thumb\.wikimedia\.org\/wikipedia\/commons\/thumb\/.*\/1280px-[^?]*\.jpg$/),
    sourceUrl: "https://commons.wikimedia.org/wiki/File:Kingfisher_at_the_ferry_(sample).jpg",
    title: "Kingfisher at the ferry (sample) · Ann & Tom O'Hara · CC BY-SA 4.0",
    alt: "Kingfisher at the ferry (sample)",
  });
  // Any value of "mature" asks for what is for adults.
  expect(searches().map((query) => Object.fromEntries(query))).toEqual([
    { q: "kingfisher", page_size: "20", source: "wikimedia", extension: "jpg,jpeg,png,svg", category: "photograph" },
    { q: "kingfisher", page_size: "20", source: "wikimedia", extension: "jpg,jpeg,png,svg" },
  ]);
});

// The first row has no author in its title: only licences that start with "CC BY" need one.
test.each([
  // No wider than asked for: the address of the scaled file is that of the file, with a size that it does not have.
  ["翠鸟", {}, /upload\.wikimedia\.org.*Alcedo_atthis\.jpg$/, "翠鸟 · CC0"],
  [
    "parts",
    {},
    /thumb\.wikimedia\.org.*1280px-Parts_of_a_kingfisher\.svg\.png$/,
    "Parts of a kingfisher · Ben · CC BY 4.0",
  ],
  ["diving", { kind: "gif" }, /upload\.wikimedia\.org.*\.gif$/, "Kingfisher diving · Public Domain"],
])("the file for %j is taken where it can be shown", async (entity, plan, url, title) => {
  const { media } = await discover([JSON.stringify({ ...JSON.parse(planOf(entity)), ...plan })]);
  expect(media).toMatchObject([{ url: expect.stringMatching(url), title }]);
});

test.each([
  ["翠鸟", "image", /thumb\.wikimedia\.org.*\/500px-[^/]*Alcedo_atthis\.jpg$/],
  ["diving", "gif", /thumb\.wikimedia\.org.*\/330px-Kingfisher_diving\.gif$/],
])("a page that cannot say where it is shows the small file for %j scaled down", async (entity, kind, url) => {
  // This protocol is neither http nor https, so a whole file is swapped for the widest narrower
  // form. 500px therefore means a file wider than 500 but not wider than 960.
  vi.stubGlobal("location", new URL("capacitor://localhost/"));
  const { media } = await discover([JSON.stringify({ ...JSON.parse(planOf(entity)), kind })]);
  expect(media).toMatchObject([{ kind, url: expect.stringMatching(url) }]);
});

test("a file that has another name by now, or may not be shown by everyone, is no picture", async () => {
  const { media, prompts } = await discover([planOf("old name"), "IMAGE: lower saxony"]);
  expect(media).toEqual([]);
  // The count is of candidates the catalogue told of, so one that failed its check is still in it.
  expect(prompts[1]).toContain("no verified relevant licensed media after 1 metadata candidates.");
});

// The numbers are the planner's calls and the pictures found. A picture is required here, so an
// unreadable first plan is asked for again, as is one that found nothing; there is no third call.
// Two subjects give one picture each.
test.each<[string, readonly string[], number, number]>([
  ["nothing, twice", ["I would rather not.", "NONE"], 2, 0],
  ["nothing at first", ["", planOf("ferry")], 2, 1],
  ["a subject that does not exist, then a shorter one", [planOf("blue river kingfisher"), planOf("ferry")], 2, 1],
  ["the same again", [planOf("nowhere"), planOf("Nowhere", { hints: ["blue"] })], 2, 0],
  ["in a fence", [`\`\`\`json\n${planOf("ferry")}\n\`\`\``], 1, 1],
  ["in one line", ["IMAGE: ferry; 翠鸟"], 1, 2],
  ["nonsense", ['{"kind":"image","subjects":[5,{"entity":{}}]}', "IMAGE ferry\nGIF ferry"], 2, 0],
])("a model that plans %s", async (_, plans, calls, found) => {
  const { media, prompts } = await discover(plans);
  expect([prompts.length, media.length]).toEqual([calls, found]);
});

// The private texts stand as aliases, as an entity and in the second plan, so each way into a
// search is covered.
test("nothing sensitive is searched for, whatever a model plans", async () => {
  const leaks = ["ann@mail.example.org", "call 030 1234567", "https://example.org/a", "my family"];
  const subjects = [{ entity: "nowhere", aliases: leaks }, { entity: leaks[0] }];
  await discover([JSON.stringify({ kind: "image", subjects }), `IMAGE: ${leaks[1]}; ${leaks[2]}`]);
  expect(searches().map((query) => query.get("q"))).toEqual(["nowhere"]);
});

// Seconds are obeyed up to 300; a date or a missing header gives the usual 60.
test.each([
  [{ "retry-after": "2" }, 2_000],
  [{ "retry-after": "900" }, 300_000],
  [{ "retry-after": "Sat, 26 Dec 2026 20:00:00 GMT" }, 60_000],
  [{}, 60_000],
])(
  "a catalogue that has had enough (%j) rests for %i ms, and what it has told still serves",
  async (headers, restMs) => {
    // Only the clock is faked. Real timers go on, so the awaited runs need no help.
    vi.useFakeTimers({ toFake: ["Date"] });
    // Fills the client's memory, from which "Ferry" is answered below during the rest.
    await discover([planOf("ferry")]);
    network.faults.add({ match: { path: "/v1/images/" }, times: 1, response: { status: 429, headers, body: {} } });
    await expect(discover([planOf("翠鸟")])).rejects.toMatchObject({ name: "OpenverseRateLimitError" });
    const asked = searches().length;
    vi.advanceTimersByTime(restMs - 1);
    await expect(discover([planOf("翠鸟")])).rejects.toThrow("Openverse rate limit cooldown");
    expect((await discover([planOf("Ferry")])).media).toHaveLength(1);
    // Neither the refused search nor the remembered one reached the network.
    expect(searches()).toHaveLength(asked);
    vi.advanceTimersByTime(1);
    expect((await discover([planOf("翠鸟")])).media).toHaveLength(1);
  },
);

test("of two subjects the one that was found counts, and each has its share of the searches", async () => {
  const compare = (...entities: readonly string[]) =>
    JSON.stringify({ kind: "image", subjects: entities.map((entity) => ({ entity, aliases: ["a1", "a2"] })) });
  network.faults.add({ match: { path: "q=nowhere" }, response: { status: 503 } });
  // The order matters: a failure after a find is only logged, but with nothing found yet it ends
  // the run, before "ferry" is tried.
  expect((await discover([compare("ferry", "nowhere")])).media).toHaveLength(1);
  await expect(discover([compare("nowhere", "ferry")])).rejects.toThrow("Openverse request failed (503)");

  network.faults.clear();
  openverse = new Openverse();
  const aliases = (name: string) => ({ aliases: [`${name}2`, `${name}3`], depiction: "photograph" });
  const plan = (name: string) =>
    JSON.stringify({
      kind: "image",
      subjects: [1, 2].map((n) => ({ entity: `${name}${n}`, ...aliases(`${name}${n}`) })),
    });
  expect((await discover([plan("x"), plan("y")])).media).toEqual([]);
  // Each subject could use six searches, three names with and without the category. The first plan
  // may spend 8 of the run's 12, 4 for each subject; the second gets the 4 that are left, 2 for
  // each.
  expect(searches()).toHaveLength(12);
});

test("a search ends after 30 seconds, or when it is stopped, and takes its calls along", async () => {
  vi.useFakeTimers();
  const signals: AbortSignal[] = [];
  const decide = (_: string, signal: AbortSignal): Promise<string> => {
    signals.push(signal);
    // Never resolves, so that only the signal can end the call.
    return new Promise((_, fail) => signal.addEventListener("abort", () => fail(signal.reason)));
  };
  // The expectation is attached before the clock moves; otherwise the rejection would come with
  // nobody handling it.
  const late = expect(discover([], { decide })).rejects.toThrow("media discovery timeout");
  await vi.advanceTimersByTimeAsync(30_000);
  await late;
  const stopper = new AbortController();
  const stopped = expect(discover([], { decide, abortSignal: stopper.signal })).rejects.toThrow("aborted");
  stopper.abort();
  await stopped;
  expect(signals.map(({ aborted }) => aborted)).toEqual([true, true]);
});
