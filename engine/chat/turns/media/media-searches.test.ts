/*
 * Runs whole turns through the chat engine with fake models and an in-process picture host, and
 * checks how a picture search runs beside the answer. The engine tests open a chat, send a
 * question and compare the events told, which statusesIn shortens to an ordered list. As settled
 * waits for the expected end and then for the leases to go, what is told in between is in that
 * list too. The network is shared by the tests, so its faults are cleared after each.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { createNetwork } from "#emulators/network/in-process-network.ts";
import { createPictureHost } from "#emulators/web/pictures/picture-host.ts";
import { OpenverseRateLimitError } from "#engine/context/media-discovery/search/openverse.ts";
import type { TokenUsage } from "#engine/shared/event-hub.ts";
import { responseMediaFromSources } from "#engine/store/records/response-media.ts";
import type { ChatServices } from "../chat-services.ts";
import { modelThatSays, openChat, question, type TestChat } from "../testing/open-chat.ts";
import { installTestPage } from "../testing/test-page.ts";
import { mediaFailureReason } from "./media-failure-reason.ts";

const network = createNetwork([createPictureHost()]);

beforeEach(() => {
  // Nobody looks, so that answers come as fast as they are written.
  installTestPage().setHidden(true);
  vi.stubGlobal("fetch", network.fetch);
  vi.spyOn(console, "warn").mockImplementation(() => undefined);
});

afterEach(() => {
  vi.restoreAllMocks();
  vi.unstubAllGlobals();
  network.faults.clear();
});

const cue = "<!--mos-media:m1-->";
const introduction = "The kingfisher is a small blue bird.\n\n";
const markedAnswer = modelThatSays(introduction, cue, "\n\nIt dives for fish.");
/**
 * Only the cue is taken out: the two line breaks before it and the two after it stay, so four
 * stand in a row.
 */
const answer = `${introduction}\n\nIt dives for fish.`;
const usage: TokenUsage = { inputTokens: 100, outputTokens: 10, totalTokens: 110 };

/** Plans this, and chooses whatever it is shown. */
const plannerOf =
  (plan: string): ChatServices["models"]["generateModelTurn"] =>
  async ({ messages }) => {
    // The same function is asked for the plan and later for a choice; only the start of the last
    // message tells them apart. Each call reports 110 tokens.
    const prompt = String(messages.at(-1)?.content);
    const text = prompt.startsWith("Task: MEDIA_PLAN") ? plan : "SELECT\tc1";
    return { text, usage, sources: [] };
  };

const request = { ...question, content: "What does a kingfisher look like?", responseMediaEnabled: true };

const statusesIn = ({ told }: TestChat): readonly string[] =>
  told.flatMap(([name, event]) => {
    if (name !== "nodeMediaStatus") return name === "nodeDone" || name === "nodeError" ? name : [];
    const { status, reason } = event as { status: string; reason?: string };
    return reason ? `${status}: ${reason}` : status;
  });

/** The end of each way, after which nothing more is told. */
const settled = async (chat: TestChat, end: string, count = 1): Promise<readonly string[]> => {
  // A count of 2 is needed where the same status is told once during the search and again as its
  // end; waiting for the first would return too early.
  await vi.waitFor(() => expect(statusesIn(chat).filter((status) => status === end)).toHaveLength(count), {
    interval: 1,
  });
  await vi.waitFor(() => expect(chat.leases.size).toBe(0), { interval: 1 });
  return statusesIn(chat);
};

test("a picture is looked for while the answer is written, and put where the model wants it", async () => {
  // Holds back the second half of the answer until the picture is ready, which proves that the
  // search does not wait for the whole answer.
  const rest = Promise.withResolvers<void>();
  const chat = await openChat({
    generateModelTurn: plannerOf('{"kind":"image","subjects":[{"entity":"ferry"}]}'),
    streamModelTurn: async ({ callbacks, messages }) => {
      expect(messages[0]).toMatchObject({ role: "system", content: expect.stringContaining(cue) });
      callbacks.onDelta(introduction + cue);
      await rest.promise;
      callbacks.onDelta("\n\nIt dives for fish.");
      callbacks.onDone("", usage, [{ url: "https://a.example/", title: "A" }]);
    },
  });
  const { nodeId } = await chat.engine.send(request);
  await vi.waitFor(() => expect(statusesIn(chat)).toEqual(["searching", "ready"]), { interval: 1 });
  rest.resolve();
  // The answer is done before its picture is in; the second nodeDone brings the sources, and found
  // comes last.
  expect(await settled(chat, "found")).toEqual(["searching", "ready", "nodeDone", "nodeDone", "found"]);

  const card = await chat.repository.getNode(nodeId);
  // Three model calls at 110 tokens each make 330: the answer, the plan and the choice.
  expect(card).toMatchObject({ status: "done", assistantMessage: answer, usage: { totalTokens: 330 } });
  // The offset counts in the text without the cue, so the picture stands at 38, right after the
  // introduction and its two line breaks.
  expect(responseMediaFromSources(card?.sources)).toMatchObject([
    { title: expect.stringContaining("O'Hara"), placementAnchor: "kingfisher", placementOffset: introduction.length },
  ]);
  expect(chat.told.filter(([name]) => name === "nodeDone").at(-1)?.[1]).toMatchObject({ sources: card?.sources });
});

test.each<[string, string, () => void, readonly string[]]>([
  ["nothing fits", "IMAGE: nowhere", () => undefined, ["searching", "empty", "empty"]],
  [
    "there is no network",
    "IMAGE: far away",
    () => network.faults.add({ match: { host: "pictures" }, drop: "before" }),
    ["searching", "failed: network", "failed: network"],
  ],
])("when %s, the answer stays as it is, and the tokens count", async (_, plan, happen, statuses) => {
  happen();
  const chat = await openChat({ streamModelTurn: markedAnswer, generateModelTurn: plannerOf(plan) });
  const { nodeId } = await chat.engine.send(request);
  await settled(chat, statuses.at(-1) ?? "", 2);
  expect(statusesIn(chat).filter((status) => status !== "nodeDone")).toEqual(statuses);
  const card = await chat.repository.getNode(nodeId);
  expect(card).toMatchObject({ status: "done", assistantMessage: answer, sources: [] });
  // The answer alone costs 110, so anything above it shows that the planning call was added though
  // no picture came.
  expect(card?.usage?.totalTokens).toBeGreaterThan(110);
});

// The message alone settles the first three. The NSURLErrorDomain error matches neither pattern
// and is no TypeError, so only isConnectionFailure can make it a network failure.
test.each([
  [new DOMException("media discovery timeout", "TimeoutError"), "timeout"],
  [new OpenverseRateLimitError("Openverse rate limit cooldown"), "rate_limited"],
  [new Error("HTTP 429"), "rate_limited"],
  [new TypeError("Load failed"), "network"],
  [Object.assign(new Error("无法连接"), { code: "NSURLErrorDomain" }), "network"],
  [new Error("Openverse request failed (503)"), "unknown"],
  ["?", "unknown"],
])("%s is told as %j", (error, reason) => expect(mediaFailureReason(error)).toBe(reason));

test("a picture that cannot be stored is told of", async () => {
  const chat = await openChat({ streamModelTurn: markedAnswer, generateModelTurn: plannerOf("IMAGE: ferry") });
  // Only the saving fails here, so the second nodeDone, which would bring the sources, does not
  // come.
  vi.spyOn(chat.services.repo, "enrichNodeResponseMedia").mockRejectedValue(new Error("The disk is full"));
  await chat.engine.send(request);
  expect((await settled(chat, "failed: persist")).filter((status) => status === "nodeDone")).toHaveLength(1);
});

test.each([
  ["pictures are off", { responseMediaEnabled: false }, markedAnswer, false],
  ["the user wants none", { content: "A kingfisher, but no photos" }, markedAnswer, false],
  ["the model wants none", {}, modelThatSays("Blue."), false],
  [
    "the user wants one and the model marks no place",
    { content: "Show me a photo of a kingfisher" },
    modelThatSays("Blue."),
    true,
  ],
])("when %s, a search begins: %j, %j", async (_, change, streamModelTurn, searches) => {
  const chat = await openChat({ streamModelTurn, generateModelTurn: plannerOf("NONE") });
  await chat.engine.send({ ...request, ...change });
  // With the plan NONE a search ends in empty, told twice. Where none begins, nodeDone is the last
  // thing to wait for.
  await settled(chat, searches ? "empty" : "nodeDone", searches ? 2 : 1);
  expect(statusesIn(chat).includes("searching")).toBe(searches);
});

test.each<[string, (chat: TestChat, nodeId: string) => unknown]>([
  ["a stop", ({ engine }, nodeId) => engine.cancel(nodeId)],
  ["a deletion", ({ engine }, nodeId) => engine.abortForNodes([nodeId])],
  ["a deletion that may be undone", ({ engine }, nodeId) => engine.stageSubtreeDelete("stage", [nodeId])],
])("%s ends the search at once, and leaves nothing behind", async (_, happen) => {
  const calls: AbortSignal[] = [];
  const chat = await openChat({
    streamModelTurn: markedAnswer,
    // The planning call never answers by itself, so the search is still running when it is ended;
    // the call fails only once its signal is aborted.
    generateModelTurn: ({ abortSignal }) =>
      new Promise((_, fail) => {
        if (!abortSignal) return;
        calls.push(abortSignal);
        abortSignal.addEventListener("abort", () => fail(abortSignal.reason));
      }),
  });
  const { nodeId } = await chat.engine.send(request);
  await vi.waitFor(() => expect([calls.length, statusesIn(chat)]).toEqual([1, ["searching", "nodeDone"]]), {
    interval: 1,
  });
  await happen(chat, nodeId);
  // Though the planning call fails on the abort, no failed status follows idle: a run whose signal
  // is aborted does not tell its end.
  expect(await settled(chat, "idle")).toEqual(["searching", "nodeDone", "idle"]);
  expect(calls[0]?.aborted).toBe(true);
  expect(await chat.repository.getNode(nodeId)).toMatchObject({
    status: "done",
    assistantMessage: answer,
    sources: [],
  });
});

test("an answer that breaks off ends its search", async () => {
  const chat = await openChat({
    generateModelTurn: plannerOf("IMAGE: ferry"),
    streamModelTurn: async ({ callbacks }) => {
      callbacks.onDelta(introduction + cue);
      // Reading chat here works because the model is called only on send, after openChat has
      // returned.
      await vi.waitFor(() => expect(statusesIn(chat)).toContain("ready"), { interval: 1 });
      callbacks.onError(new Error("The connection broke"));
    },
  });
  const { nodeId } = await chat.engine.send(request);
  // The search is ended before the error is told, so idle stands ahead of nodeError, and the
  // picture that was ready is not saved.
  expect(await settled(chat, "nodeError")).toEqual(["searching", "ready", "idle", "nodeError"]);
  expect(await chat.repository.getNode(nodeId)).toMatchObject({ status: "error", sources: [] });
});
