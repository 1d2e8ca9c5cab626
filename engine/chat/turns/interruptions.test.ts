/*
 * Plays one short turn again and again and breaks into it at a different numbered wait each time,
 * under fake timers. A run without interruption counts the waits first, and that count is the
 * range for the interrupted runs. The repository, the attachments and the model calls pass their
 * promises through one counting function, which is also where the interruption strikes. Afterwards
 * the stored card, the events told and whatever is still running are compared. The three tests
 * differ in what breaks in: a stop, a deletion or a change of account.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { untilAborted } from "#engine/shared/async.ts";
import { newId } from "#engine/shared/identifiers.ts";
import { sendWindowEvent } from "#engine/shared/window-events.ts";
import { DeletionStager } from "#engine/store/deletion-stager.ts";
import { defaultSettings } from "#engine/store/records/settings.ts";
import { MemoryManager } from "../memory/memory-manager.ts";
import { ChatEngine } from "./chat-engine.ts";
import type { ChatServices } from "./chat-services.ts";
import { openChat, question, type TestChat, type ToldEvent } from "./testing/open-chat.ts";
import { installTestPage } from "./testing/test-page.ts";

beforeEach(() => {
  vi.useFakeTimers();
  vi.spyOn(console, "warn").mockImplementation(() => undefined);
});

afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
  vi.unstubAllGlobals();
});

interface RunningCard {
  readonly nodeId: string;
  readonly engine: ChatEngine;
  readonly stager: DeletionStager;
  /** The account can pay for no model any more. */
  signOut(): void;
}

interface Interruption {
  /** Which wait of the turn, from 1. */
  readonly at: number;
  /** Whether what the turn waits for ever comes. */
  readonly comes: boolean;
  readonly happen: (card: RunningCard) => Promise<unknown>;
}

/** An answer, a failure in its midst, and an answer that no stream brings. */
const courses = ["answer", "failure", "one piece"] as const;
/**
 * Streamed in two pieces, cut at index 9: "The moon " and "pulls the sea."
 */
const text = "The moon pulls the sea.";
/**
 * The reply to the memory prompts, which leaves the memories as they are.
 */
const noChanges = '{"add":[],"update":[],"remove":[]}';
const isFinal = ([name]: ToldEvent): boolean => name === "nodeDone" || name === "nodeError";

/** Runs a turn to its end, with or without an interruption, and looks for what it left behind. */
const runInterrupted = async (course: (typeof courses)[number], interruption?: Interruption) => {
  // A run whose wait never came may have left timers behind, and they would count as leftovers of
  // this one.
  vi.clearAllTimers();
  const page = installTestPage();
  const chat = await openChat({}, { settings: { ...defaultSettings, chatMemoryEnabled: true } });
  const { repository, told } = chat;
  await repository.addMemory("canvas", { text: "I sail with the tides." });
  let begun = false;
  let waits = 0;
  let modelCalls = 0;
  let signedIn = true;
  /** How many ends were told before the interruption, and how many events until it was over. */
  let endsBefore = 0;
  let toldUntilThen = 0;

  /** A wait of the turn; at the chosen one, the interruption comes between the result and the turn. */
  const wait = async <Result>(work: Promise<Result>): Promise<Result> => {
    // Numbering starts in resolveProvider, whose own wait is number 1 because it sets begun just
    // before.
    if (begun) waits += 1;
    // Settled before the await, since other waits can raise the count while this one is pending.
    // Waits that the interruption itself starts get higher numbers, so it strikes only once.
    const isChosen = begun && waits === interruption?.at;
    const result = await work;
    if (!isChosen) return result;
    // Asks the repository itself, not its counted wrapper, so that looking adds no wait.
    const [card] = await repository.getTree("canvas");
    if (!card) throw new Error("The card is gone before its time");
    endsBefore = told.filter(isFinal).length;
    await interruption.happen({
      nodeId: card.id,
      engine,
      stager,
      signOut: () => {
        signedIn = false;
      },
    });
    toldUntilThen = told.length;
    // A promise that never settles: whoever waits here gets on only if something else, such as an
    // abort, ends the wait.
    return interruption.comes ? result : new Promise(() => undefined);
  };
  const waitingAt = <Service extends object>(service: Service): Service =>
    new Proxy(service, {
      get: (target, name) => {
        const member: unknown = Reflect.get(target, name);
        if (typeof member !== "function") return member;
        return (...values: unknown[]) => {
          // The method runs with the bare service as its this, so what it calls on itself goes
          // uncounted: one call from outside is one wait, however many steps it takes within.
          const result: unknown = Reflect.apply(member, target, values);
          return result instanceof Promise ? wait(result) : result;
        };
      },
    });
  const callModel = async <Result>(signal: AbortSignal | undefined, work: () => Promise<Result>): Promise<Result> => {
    modelCalls += 1;
    // An abort ends the call even when its work never ends. A count above 0 after the run
    // therefore means a call that nobody stopped.
    return untilAborted(work(), signal).finally(() => {
      modelCalls -= 1;
    });
  };
  const models: ChatServices["models"] = {
    ...chat.services.models,
    streamModelTurn: ({ callbacks, abortSignal }) =>
      callModel(abortSignal, async () => {
        // For "one piece" the loop is empty, so the error below comes before any text and the
        // answer is left to generateModelTurn. For "failure" the same error follows both pieces.
        for (const piece of course === "one piece" ? [] : [text.slice(0, 9), text.slice(9)]) {
          callbacks.onReasoningDelta?.("Hm. ");
          callbacks.onDelta(piece);
          await wait(Promise.resolve());
        }
        if (course === "answer") callbacks.onDone(text, undefined, []);
        else callbacks.onError(new Error("No stream"));
      }),
    generateModelTurn: ({ abortSignal }) =>
      callModel(abortSignal, () => wait(Promise.resolve({ text, usage: undefined, sources: [] }))),
    // The title, and the memories before and after the turn.
    generatePromptText: ({ abortSignal, prompt }) =>
      callModel(abortSignal, () => wait(Promise.resolve(prompt.includes("\n要求:") ? "Tides" : noChanges))),
  };
  const repo = waitingAt(repository);
  const memory = new MemoryManager({
    repo,
    resolveProvider: (provider) => wait(Promise.resolve(provider)),
    generate: models.generatePromptText,
  });
  const engine = new ChatEngine({
    ...chat.services,
    models,
    repo,
    memory,
    attachments: waitingAt(chat.services.attachments),
    resolveProvider: async (provider) => {
      // Before, there is no card that could be stopped.
      begun = true;
      await wait(Promise.resolve());
      // A sign-out during the wait above is seen here and fails the turn; one that comes later
      // matters only if a provider is asked for again.
      if (!signedIn) throw new Error("使用内置模型前请先登录 Mossferry 账号");
      return provider;
    },
  });
  // Each piece that the reader sees is a moment too.
  chat.services.events.on("nodeDelta", () => void wait(Promise.resolve()));

  // Works on the bare repository, so the steps of a deletion are not counted as waits of the turn,
  // which it reaches through the engine.
  const stager = new DeletionStager({
    repository,
    turns: engine,
    attachments: { remove: async () => undefined },
    codebases: null,
  });
  const listeners = page.listeners();

  const { nodeId } = await engine.send(question);
  await vi.advanceTimersByTimeAsync(10_000);
  const card = await repository.getNode(nodeId);
  // A copy from before the cancel below. A turn that still hung would be ended by that cancel, and
  // its event would show as a lateEnds of 1.
  const ends = told.filter(isFinal);
  await engine.cancel(nodeId);
  const left = {
    timers: vi.getTimerCount(),
    listeners: page.listeners() - listeners,
    leases: chat.leases.size,
    modelCalls,
    lateEnds: told.filter(isFinal).length - ends.length,
  };
  return { waits, ends, endsBefore, toldLater: told.slice(toldUntilThen), card, left };
};

const nothing = { timers: 0, listeners: 0, leases: 0, modelCalls: 0, lateEnds: 0 };
const anyCount = expect.any(Number);
type Run = Awaited<ReturnType<typeof runInterrupted>>;

/** Interrupts every wait of every course. Whatever happens, a card that is still there has ended once, as it was told. */
const atEveryWait = async (
  happen: Interruption["happen"],
  check: (run: Run, where: string) => void,
  outcomes: readonly boolean[] = [true, false],
): Promise<void> => {
  for (const course of courses) {
    const { waits } = await runInterrupted(course);
    // If the counting broke and stayed at 0, the loop would be skipped and the tests would pass
    // with nothing interrupted.
    expect(waits).toBeGreaterThan(6);
    // With 7 waits and both outcomes, a course takes 14 interrupted runs besides the one that
    // counted.
    for (let at = 1; at <= waits; at += 1) {
      for (const comes of outcomes) {
        const where = `${course}, at wait ${at} of ${waits}${comes ? "" : ", which never ends"}`;
        const run = await runInterrupted(course, { at, comes, happen });
        const { card, ends, endsBefore } = run;
        // A stop comes too late for a turn that has ended: its title and its memories are still wanted.
        const stillWaiting = card && endsBefore > 0 && !comes && { timers: anyCount, modelCalls: anyCount };
        // Spreading false or undefined adds nothing, so the counts must all be 0 unless the turn
        // had ended before a later wait was left hanging.
        expect(run.left, where).toEqual({ ...nothing, ...stillWaiting });
        if (card) {
          const { status } = card;
          const told = status === "done" ? ["nodeDone", {}] : ["nodeError", { cancelled: status === "cancelled" }];
          // The list must match in length too, so a second end fails here. A cancelled card
          // expects one nodeError with cancelled true, a failed card the same with false.
          expect(ends, where).toMatchObject([told]);
        }
        check(run, where);
      }
    }
  }
};

test("a turn that is stopped at any moment ends at once", () =>
  atEveryWait(
    ({ engine, nodeId }) => engine.cancel(nodeId),
    ({ endsBefore, card }, where) => {
      // This covers the wait for finishNode as well, where the answer is stored but no end is told
      // yet: the stop must still have the last word.
      if (endsBefore === 0) expect(card, where).toMatchObject({ status: "cancelled", error: null });
    },
  ));

// With the card gone, the allowance for title and memories falls away: even after a finished turn,
// the deletion has to stop both.
test("a card that is deleted at any moment takes its turn along, and nobody hears of it again", () =>
  atEveryWait(
    async ({ nodeId, stager }) => {
      const token = newId();
      await stager.stage(nodeId, token);
      await stager.finalize(nodeId, token);
    },
    ({ card, toldLater }, where) => {
      // The canvas outlives the card, so news of it may still come.
      const ofTheCard = toldLater.filter(([name]) => name !== "canvasUpdated");
      expect([card, ofTheCard], where).toEqual([undefined, []]);
    },
  ));

// Nothing here stops the turn, so a wait that never ended would leave it hanging; only waits that
// do come are tried.
test("whenever the user changes to another account, the turn ends in its own", async () => {
  let other: TestChat;
  await atEveryWait(
    async ({ signOut }) => {
      signOut();
      sendWindowEvent("mossferry:workspace-changing");
      other = await openChat({});
      // Sent while the first turn is still held at its wait, so that work of both accounts
      // overlaps.
      await other.engine.send({ ...question, content: "Whose boat is this?" });
    },
    ({ card }, where) => {
      expect(card?.status, where).toMatch(/^(?:done|error)$/);
      expect(other.told.filter(isFinal), where).toMatchObject([["nodeDone", { assistantMessage: "The moon pulls." }]]);
    },
    [true],
  );
});
