/*
 * Checks what a model is sent for a turn: which earlier turns, which files and which notes stand
 * in for what was left out. `file` and `turn` make small records, and `gather` runs the real
 * gathering with a faked `load`, whose calls tell which files were read. Token budgets, file sizes
 * and earlier failures each limit the conversation, so most tests vary one and leave the others
 * with ample room. `textsOf` and `filePartsOf` reduce the messages to what is compared.
 */
import { expect, test, vi } from "vitest";
import type { LoadedAttachment } from "#engine/context/attachments/attachment-store.ts";
import { genericModelErrorMessage, turnFailures } from "#engine/language/failures/turn-failures.ts";
import { failureText } from "#engine/shared/failures.ts";
import type { AttachmentMeta } from "#engine/store/records/attachment-record.ts";
import type { AncestorTurn } from "#engine/store/repository/card-subtrees.ts";
import { filePartsOf } from "../client/message-text.ts";
import type { ChatMessage } from "../client/model-turn.ts";
import { createChatTrace } from "./trace/chat-trace.ts";
import { gatherTurnMessages, type TurnContext } from "./turn-context.ts";
import { buildChatMessages, estimateTokens } from "./turn-messages.ts";

const mebibyte = 1_048_576;

/**
 * The name is also the id. A PDF gets "image/png" as well, so only its kind and name tell it from
 * a picture.
 */
const file = (name: string, kind: AttachmentMeta["kind"], size: number): AttachmentMeta => ({
  id: name,
  name,
  mediaType: kind === "text" ? "text/plain" : "image/png",
  kind,
  size,
});

/**
 * Unanswered and without an error unless a test spreads other fields over it. It also serves as
 * the new card, whose own message is then the name.
 */
const turn = (name: string, ...attachments: readonly AttachmentMeta[]): AncestorTurn => ({
  nodeId: name,
  userMessage: name,
  assistantMessage: "",
  model: "model",
  providerId: "own",
  error: null,
  attachments,
});

/** Reads each file as a short text or a few bytes, whatever size it claims. */
const load = vi.fn(async (attachments: readonly AttachmentMeta[]) =>
  attachments.map(
    ({ kind, name, mediaType }): LoadedAttachment =>
      kind === "text" ? { kind, name, mediaType, text: "潮汐".repeat(3_000) } : { kind, name, mediaType, data: bytes },
  ),
);
const bytes = new Uint8Array(10);

/**
 * `load` is shared by all tests, so its calls are cleared here; afterwards they belong to this
 * gathering alone. The budget of 60,000 tokens leaves room for several of the loaded texts, at
 * 6,000 each.
 */
const gather = (context: Partial<TurnContext>) => {
  load.mockClear();
  const provider = { id: "own", type: "openai" } as const;
  const whole = { systemPrompt: "", earlierTurns: [], card: turn("now"), provider, maxInputTokens: 60_000, ...context };
  return gatherTurnMessages(
    whole,
    load,
    createChatTrace("turn", "model", () => undefined),
  );
};

/**
 * A message with files becomes a list and one without stays a string, so the expectations also
 * tell the two forms apart.
 */
const textsOf = (messages: readonly ChatMessage[]) =>
  messages.map(({ content }) =>
    typeof content === "string" ? content : content.map((part) => (part.type === "text" ? part.text : part.filename)),
  );

// Chinese, Japanese and Korean characters count as one token each, the rest as a quarter, rounded
// up: "潮汐hi" is 2 + 1. Four waves make 1, not 2, because characters are counted and not their
// eight UTF-16 units.
test.each([
  ["", 0],
  ["tide", 1],
  ["tides", 2],
  ["潮汐", 2],
  ["潮汐hi", 3],
  ["밀물ひき潮", 5],
  ["🌊🌊🌊🌊", 1],
])("%j counts as %i tokens", (text, tokens) => expect(estimateTokens(text)).toBe(tokens));

test("the conversation is kept from its end back to the first turn without room", () => {
  // The leading digit rounds up to one token, so the texts have exactly 10, 500 and 10.
  const turns = [10, 500, 10].map((tokens, index) => ({
    userMessage: `${index}${"潮".repeat(tokens - 1)}`,
    assistantMessage: "",
  }));
  // 2 for the trimmed prompt, 1 for "Now" and 10 for the last turn make the 13. The middle turn
  // would bring 513, over 103. The first would still fit with 23, but is dropped too, so that the
  // conversation has no gap. The note is not in the estimate.
  const built = buildChatMessages({ systemPrompt: " 好好 ", turns, newUserMessage: "Now", maxInputTokens: 103 });
  expect(built).toMatchObject({ droppedTurns: 2, estimatedTokens: 13 });
  expect(built.messages).toEqual([
    { role: "system", content: "好好" },
    { role: "system", content: "(注:因上下文长度限制,此前还有 2 轮更早的对话已被省略。)" },
    { role: "user", content: turns[2]?.userMessage },
    { role: "user", content: "Now" },
  ]);
  // The prompt and the new message stay even where they alone exceed the budget.
  const tight = buildChatMessages({ systemPrompt: "好好", turns, newUserMessage: "Now", maxInputTokens: 1 });
  expect(tight.messages.map(({ content }) => content)).toEqual(["好好", expect.stringContaining(" 3 轮"), "Now"]);
});

test("files travel before the words, and older ones only as far as the phone has room", async () => {
  // The new files and old.png take about 12 MiB. large.png would bring 24, over the 16 allowed;
  // small.png is older and left out with it, although it claims a single byte.
  const messages = await gather({
    earlierTurns: [
      turn("first", file("small.png", "image", 1)),
      turn("second", file("large.png", "image", 12 * mebibyte)),
      turn("third"),
      turn("fourth", file("old.png", "image", 6 * mebibyte)),
    ],
    card: turn(" ", file("new.png", "image", 6 * mebibyte), file("new.txt", "text", 9)),
  });
  // The turn itself stays in the conversation; only the content of its file is replaced by this
  // note.
  const placeholder = (name: string) =>
    `【附件文件:${name}】\n（移动端为控制内存，未重复载入这份较早附件的内容：${name}）\n【附件结束】`;
  // The new message is a blank, so its last entry is the text file, with no part for the words.
  expect(textsOf(messages)).toEqual([
    [placeholder("small.png"), "first"],
    [placeholder("large.png"), "second"],
    "third",
    ["old.png", "fourth"],
    ["new.png", `【附件文件:new.txt】\n${"潮汐".repeat(3_000)}\n【附件结束】`],
  ]);
  expect(messages.at(-1)?.content).toContainEqual({
    type: "file",
    data: bytes,
    mediaType: "image/png",
    filename: "new.png",
  });
});

test.each([
  ["anthropic", ["asked.pdf", "answered.pdf", "elsewhere.pdf"]],
  ["openai-compatible", ["asked.pdf", "answered.pdf"]],
  ["ollama", ["asked.pdf", "answered.pdf"]],
] as const)("over the protocol of %s, these earlier PDFs are sent again: %j", async (type, sent) => {
  // "asked" failed with a general error, which does not count as a refusal of its files.
  // "elsewhere" was answered by another provider, and its PDF is the one that depends on the
  // protocol.
  const earlierTurns = [
    { ...turn("asked", file("asked.pdf", "pdf", 1), file("asked.png", "image", 1)), error: genericModelErrorMessage },
    { ...turn("answered", file("answered.pdf", "pdf", 1)), assistantMessage: "Twice a day." },
    { ...turn("elsewhere", file("elsewhere.pdf", "pdf", 1)), assistantMessage: "At noon.", providerId: "other" },
  ];
  const card = turn("now", file("new.pdf", "pdf", 1));
  const messages = await gather({ earlierTurns, card, provider: { id: "own", type } });
  const files = filePartsOf(messages).map(({ filename }) => filename);
  expect(files.toSorted()).toEqual([...sent, "asked.png", "new.pdf"].toSorted());
  // Each of the three earlier PDFs is either sent or replaced by a note. Where all are sent
  // `match` gives null, hence the empty list.
  expect(JSON.stringify(textsOf(messages)).match(/未重复载入/g) ?? []).toHaveLength(3 - sent.length);
});

test("what a model has refused is not sent to it again, but to others", async () => {
  const refused = { error: failureText(turnFailures.fileRefused) };
  const answered = { assistantMessage: "Twice a day." };
  // Asks as the given model, with the same provider throughout. The earlier turns belong to
  // "model" unless they say otherwise.
  const filesFor = async (model: string, ...earlierTurns: readonly AncestorTurn[]) => {
    const messages = await gather({ earlierTurns, card: { ...turn("now"), model } });
    return filePartsOf(messages).map(({ filename }) => filename);
  };
  const [picture, paper] = [file("tide.png", "image", 1), file("tide.pdf", "pdf", 1)];
  // The text file travels as words and not as a file part, so it never shows up in the names.
  const atOnce = { ...turn("refused", picture, file("notes.txt", "text", 1)), ...refused };
  // "blind" has no file of its own: what it refused is the picture from the turn before, which
  // "seeing" had answered.
  const later = [
    { ...turn("seen", picture), ...answered, model: "seeing" },
    { ...turn("blind"), ...refused },
  ];
  // Neither a later answer without files nor a turn that was cut off lifts the refusal.
  for (const turns of [[atOnce], [atOnce, { ...turn("without"), ...answered }], later, [...later, turn("cut off")]]) {
    expect(await filesFor("model", ...turns)).toEqual([]);
    expect(await filesFor("seeing", ...turns)).toEqual(["tide.png"]);
  }
  // The same model has answered with the picture before it refused the PDF, so only the PDF is
  // held back.
  const reader = [
    { ...turn("seen", picture), ...answered },
    { ...turn("refused", paper), ...refused },
  ];
  expect(await filesFor("model", ...reader)).toEqual(["tide.png"]);
});

test("blank texts of earlier turns are left out, which some vendors refuse the conversation for", async () => {
  // Three turns leave one message: the first is blank on both sides, the second is empty, and
  // "Tides" has no answer.
  const earlierTurns = [{ ...turn(" \n"), assistantMessage: "\n" }, turn(""), turn("Tides")];
  expect(textsOf(await gather({ earlierTurns }))).toEqual(["Tides", "now"]);
});

test("nothing is read for turns that are left out, and the note counts all of them", async () => {
  const earlierTurns = [
    turn("first", file("first.png", "image", 1)),
    // It turns out to be longer than its size told.
    turn("second", file("second.txt", "text", 100)),
    turn("third"),
  ];
  // The loaded text has 6,000 tokens against a budget of 1,000, so "second" is dropped after
  // reading. That ends the walk back, and first.png is never read.
  const messages = await gather({ earlierTurns, maxInputTokens: 1_000 });
  // `calls` nests call, arguments and list of files; two levels less leave the files.
  expect(load.mock.calls.flat(2).map(({ name }) => name)).toEqual(["second.txt"]);
  expect(textsOf(messages)).toEqual([expect.stringContaining(" 2 轮"), "third", "now"]);
});

test("more files than a phone can hold are refused before any is read", async () => {
  // Together one byte over 16 MiB, though neither file exceeds it alone.
  const card = turn("", file("a.png", "image", 8 * mebibyte), file("b.png", "image", 8 * mebibyte + 1));
  await expect(gather({ card })).rejects.toThrow("本次附件合计超过移动端 16MB 限制");
  expect(load).not.toHaveBeenCalled();
});
