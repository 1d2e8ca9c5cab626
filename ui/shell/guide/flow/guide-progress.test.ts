/*
 * Walks through the guide without rendering anything. startTour holds an app state, a page and the
 * progress, and after each change lets the guide advance until it comes to rest, so the tests can
 * look at stage, scene and step number. The helpers above the tests send messages and bring a tour
 * to the point where the first answer has been read.
 */
import { expect, test } from "vitest";
import { toNodeView } from "#engine/store/records/record-views.ts";
import { sampleNode } from "#engine/store/testing/sample-records.ts";
import type { GuideMessageSent } from "#ui/shared/interface-events.ts";
import { type AppState, type Card, initialAppState, type PendingNodeDelete } from "#ui/store/app-state.ts";
import { readGuideFacts } from "./guide-facts.ts";
import {
  advance,
  afterMessage,
  afterNext,
  afterReturn,
  afterSearch,
  beginning,
  type GuideProgress,
  stepNumber,
} from "./guide-progress.ts";
import { type GuidePage, guideScene } from "./use-guide-progress.ts";

/**
 * Where each tour starts. Tests change single fields through the second argument of set.
 */
const phone: GuidePage = {
  detailVisible: true,
  canvasListVisible: false,
  drawerLayout: true,
  mobileLayout: true,
  extraSearchStep: true,
};

/**
 * The defaults describe a message that counts: sent from the card "first" on the canvas "tour".
 * The opening question has no parent and passes null.
 */
const sent = (nodeId: string, parentId: string | null = "first", canvasId = "tour"): GuideMessageSent => ({
  canvasId,
  nodeId,
  parentId,
});

/** Somebody on the way, and the store as they see it. */
const startTour = () => {
  let state: AppState = { ...initialAppState, currentCanvasId: "tour" };
  let page = phone;
  let progress: GuideProgress = beginning;
  // Worked out from the current variables at each call, so a scene read before a change does not
  // show that change.
  const scene = () => guideScene(progress, readGuideFacts(state, progress), page);
  // One change may lead through several stages, so this repeats until advance returns the very
  // same object. An equal but new object from advance would make it call itself without end.
  const settle = (): void => {
    const next = advance(progress, scene(), readGuideFacts(state, progress));
    if (next === progress) return;
    progress = next;
    settle();
  };
  // State and page are both replaced before settling, so the guide sees them as one moment.
  const set = (patch: Partial<AppState>, newPage: Partial<GuidePage> = {}): void => {
    state = { ...state, ...patch };
    page = { ...page, ...newPage };
    settle();
  };
  return {
    set,
    scene,
    stage: () => progress.stage,
    change: (change: (progress: GuideProgress) => GuideProgress): void => {
      progress = change(progress);
      settle();
    },
    // Works on a copy of the map and replaces a card with the same id. That is how "streaming"
    // later becomes "done".
    card: (id: string, status: Card["status"], parentId: string | null = "first"): void => {
      const card = toNodeView(sampleNode({ id, canvasId: "tour", parentId, status }));
      set({ nodes: new Map(state.nodes).set(id, card) });
    },
  };
};

type Tour = ReturnType<typeof startTour>;

/**
 * The card enters the store before the message is announced. Progress that names a card missing
 * from nodes would count as paused.
 */
const send = (tour: Tour, id: string, parentId: string | null = "first"): void => {
  tour.card(id, "streaming", parentId);
  tour.change((progress) => afterMessage(progress, sent(id, parentId)));
};

/** Up to the moment at which the first answer has been read. */
const readFirstAnswer = (): Tour => {
  const tour = startTour();
  send(tour, "first", null);
  tour.card("first", "done", null);
  // No unread mark is set here, so closing the details with the card selected carries the guide
  // past "read". Opening them again is a separate change, which leaves the tour in "followup" with
  // the card open.
  tour.set({ selectedNodeId: "first" }, { detailVisible: false });
  tour.set({}, { detailVisible: true });
  return tour;
};

test("it goes on by what the user does, from the first question to two branches", () => {
  const tour = startTour();
  send(tour, "first", null);
  expect(tour.stage()).toBe("response");
  // Set before the answer is done, so that "read" has an unread card to wait for.
  tour.set({ unreadNodeCanvasIds: new Map([["first", "canvas"]]) });
  tour.card("first", "done", null);
  expect(tour.stage()).toBe("close-detail");
  tour.set({}, { detailVisible: false });
  expect(tour.stage()).toBe("read");
  // The guide moves on to "followup", but the details are still closed, so the scene asks for the
  // card to be opened first.
  tour.set({ unreadNodeCanvasIds: new Map(), selectedNodeId: "first" });
  expect([tour.stage(), tour.scene().needsOpenCard]).toEqual(["followup", true]);

  tour.set({}, { detailVisible: true });
  send(tour, "how");
  expect([tour.stage(), tour.scene().watchedCard?.nodeId]).toEqual(["fork-wait", "how"]);
  tour.card("how", "done");
  expect(tour.stage()).toBe("select");
  // Stands for the user's return to the first card, which takes the guide from "select" to
  // "branch".
  tour.change(afterReturn);
  send(tour, "use");
  tour.card("use", "done");
  // The step number is smaller than the number of stages passed, since several stages share a
  // step.
  expect([tour.stage(), stepNumber(tour.scene())]).toEqual(["finish", 5]);
});

test("only messages from the first card count, and a failed answer is waited for until another one works", () => {
  const tour = readFirstAnswer();
  // One message has another parent and the next another canvas. Had either counted, the stage
  // would no longer be "followup".
  tour.change((progress) => afterMessage(progress, sent("aside", "other")));
  tour.change((progress) => afterMessage(progress, sent("elsewhere", "first", "sea")));
  expect(tour.stage()).toBe("followup");

  send(tour, "how");
  tour.card("how", "error");
  expect(tour.stage()).toBe("fork-wait");
  // A message sent while the guide waits replaces the failed follow-up, so the later "done" is
  // read from "how again".
  send(tour, "how again");
  tour.card("how again", "done");
  expect([tour.stage(), tour.scene().followupCard?.nodeId]).toEqual(["select", "how again"]);

  // The same message, announced late, is no second branch.
  tour.change(afterReturn);
  tour.change((progress) => afterMessage(progress, sent("how again")));
  expect(tour.stage()).toBe("branch");
});

test("it rests while its canvas or one of its cards is away, and goes on where it was", () => {
  const tour = readFirstAnswer();
  send(tour, "how");
  // The answer finishes while another canvas is open. The guide must not use that until it is
  // back.
  tour.set({ currentCanvasId: "sea" });
  tour.card("how", "done");
  expect([tour.stage(), tour.scene().paused]).toEqual(["fork-wait", true]);

  // Back on the right canvas, but the first card is now about to be deleted, so the pause goes on
  // for another reason. The cast allows a record with just the two fields given here.
  const deletion = { canvasId: "tour", rootNodeId: "first" } as PendingNodeDelete;
  tour.set({ currentCanvasId: "tour", pendingNodeDeletes: [deletion] });
  expect([tour.stage(), tour.scene().paused]).toEqual(["fork-wait", true]);
  // Acts like an undo. The answer was already done, so the guide goes straight on to "select".
  tour.set({ pendingNodeDeletes: [] });
  expect([tour.stage(), tour.scene().paused]).toEqual(["select", false]);
});

test("it makes room for a question until that is answered, or its card stops", () => {
  const tour = readFirstAnswer();
  send(tour, "how");
  const question = { id: "asked", canvasId: "tour", nodeId: "how", status: "pending" } as const;
  tour.set({ userInputRequests: [question as unknown as AppState["userInputRequests"][number]] });
  // The answer is done, yet the open question holds the stage.
  tour.card("how", "done");
  expect([tour.stage(), tour.scene().questionPending]).toEqual(["fork-wait", true]);
  // The request itself stays "pending". It stops counting because its card is being stopped.
  tour.set({ stoppingNodeIds: new Set(["how"]) });
  expect(tour.stage()).toBe("select");
});

test("a phone has a step more, unless the search of the canvas was in sight all the time", () => {
  const tour = readFirstAnswer();
  const search = (localSearchPending: boolean): void => {
    // Puts the progress straight into "search-box" and does not walk there, since just the step
    // after the search matters.
    tour.change((progress) => afterSearch({ ...progress, stage: "search-box", localSearchPending }, true));
  };
  search(true);
  expect([tour.stage(), stepNumber(tour.scene())]).toEqual(["local-search", 9]);
  // Without the extra step the guide leaves "local-search" by itself. The number stays 9, because
  // "tools" has moved up by one.
  tour.set({}, { extraSearchStep: false });
  expect([tour.stage(), stepNumber(tour.scene())]).toEqual(["tools", 9]);

  tour.set({}, { extraSearchStep: true });
  // Nothing is pending, so "local-search" is skipped. The page still counts the extra step, which
  // makes "tools" number 10 and not 9.
  search(false);
  expect([tour.stage(), stepNumber(tour.scene())]).toEqual(["tools", 10]);
  // Next moves on within "tools", where a tool step raises the number by one.
  tour.change(afterNext);
  expect(stepNumber(tour.scene())).toBe(11);
});
