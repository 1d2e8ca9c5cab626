import { setMaxListeners } from "node:events";
import type { ChatServices } from "#engine/chat/turns/chat-services.ts";
import { openChat, question } from "#engine/chat/turns/testing/open-chat.ts";
import { mediaPromptInstructions } from "#engine/context/media-discovery/media-intent.ts";
import { containsSensitiveText } from "#engine/context/media-discovery/text/sensitive-text.ts";
import { responseMediaOffset } from "#engine/context/media-placement/media-layout.ts";
import { wait } from "#engine/shared/async.ts";

/** The best of some rounds, in milliseconds: whatever else the machine does only adds to it. */
const timeOf = (run: () => unknown, rounds = 40): number => {
  let best = Number.POSITIVE_INFINITY;
  for (let round = 0; round < rounds; round += 1) {
    const started = performance.now();
    run();
    best = Math.min(best, performance.now() - started);
  }
  return best;
};

/** What a rule may be tried from at many places, without ever holding. */
const endless: Readonly<Record<string, string>> = {
  "unbroken letters": "a",
  "a mailbox without an end": "a@a",
  "a web token's beginnings": "eyJ-",
  "digits far apart": `1${" ".repeat(200)}x`,
  "the beginnings of a key": "-----BEGIN ",
  "blanks behind an owner": `my${" ".repeat(200)}`,
};

const ofLength = (unit: string, length: number): string =>
  unit.repeat(Math.ceil(length / unit.length)).slice(0, length);

/** Texts of ten times the length should take about ten times as long. */
const reportRules = (): void => {
  for (const [name, unit] of Object.entries(endless)) {
    const [short, long] = [ofLength(unit, 20_000), ofLength(unit, 200_000)];
    if (containsSensitiveText(long)) throw new Error(`Nothing is sensitive about ${name}`);
    const took = timeOf(() => mediaPromptInstructions(long));
    const ratio = took / timeOf(() => mediaPromptInstructions(short));
    console.log(`200,000 characters of ${name}: ${took.toFixed(1)} ms, ${ratio.toFixed(1)} times those of 20,000`);
  }
};

/** How long a message takes to its model, of which the answer's first word is the first to come. */
const reportFirstWord = async (): Promise<void> => {
  const window = new EventTarget();
  // Every turn waits a while for its answer to be drawn.
  setMaxListeners(0, window);
  Object.assign(globalThis, { window, document: Object.assign(new EventTarget(), { hidden: true }) });
  let asked = (): void => undefined;
  const streamModelTurn: ChatServices["models"]["streamModelTurn"] = async ({ callbacks }) => {
    asked();
    callbacks.onDelta("Blue.");
    callbacks.onDone("Blue.", undefined, []);
  };
  // The phone's own storage, which holds the account's key, answers no sooner.
  const resolveProvider: ChatServices["resolveProvider"] = (provider) => wait(1).then(() => provider);
  const { engine } = await openChat({ streamModelTurn }, { services: { resolveProvider } });
  const best = { with: Number.POSITIVE_INFINITY, without: Number.POSITIVE_INFINITY };
  const content = `What does a kingfisher look like? ${"It was by the river. ".repeat(100)}`;
  for (let round = 0; round < 400; round += 1) {
    const name = round % 2 === 0 ? "with" : "without";
    const reached = new Promise<void>((done) => {
      asked = done;
    });
    const started = performance.now();
    await engine.send({ ...question, content, responseMediaEnabled: name === "with" });
    await reached;
    best[name] = Math.min(best[name], performance.now() - started);
  }
  const ratio = best.with / best.without;
  const more = (best.with - best.without) * 1_000;
  console.log(
    `with pictures a message reaches its model after ${ratio.toFixed(2)} times the time, ${more.toFixed(0)} µs later`,
  );
};

/** Only answers that have pictures are searched for their place. */
const reportPlacement = (): void => {
  const answer = "The kingfisher waits on a branch above the river, and dives for small fish.\n\n".repeat(770);
  const placing = timeOf(() =>
    responseMediaOffset(answer, { placementAnchor: "common kingfisher", placementOffset: 80 }),
  );
  const reading = timeOf(() => answer.toLowerCase().split(/\n/).length);
  console.log(
    `a place in ${answer.length} characters: ${placing.toFixed(1)} ms, ${(placing / reading).toFixed(0)} times reading them`,
  );
};

export const reportMedia = async (): Promise<void> => {
  reportRules();
  await reportFirstWord();
  reportPlacement();
};
