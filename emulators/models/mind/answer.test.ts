/*
 * Runs the emulated answerer from question to answer, with nothing mocked. A helper builds a full
 * question from a string or a list of turns, and the tests look at the text, the finish reason or
 * the JSON that comes back. Where one answer is right the exact string is compared; elsewhere
 * patterns, lengths and comparisons leave room for other wording. Conversations are grown by
 * feeding each answer back as an assistant turn, since follow-ups are worked out from the answers
 * above them.
 */
import { expect, test } from "vitest";
import { answer } from "./answer.ts";
import { lengthOf } from "./length.ts";
import type { AttachedFile, Question, Turn } from "./question.ts";

/**
 * Has to equal the cue in compose.ts character by character. That constant is not exported, so a
 * change there must be repeated here.
 */
const cue = "<!--mos-media:m1-->";

/**
 * A plain string becomes a single user turn without files. `more` is spread last, so a test can
 * override any default, and the seed stays at 0, which keeps the answers repeatable.
 */
const ask = (text: string | readonly Turn[], more: Partial<Question> = {}) =>
  answer({
    model: "gpt-6-astra",
    system: "",
    turns: typeof text === "string" ? [{ role: "user", text, files: [] }] : text,
    tools: [],
    webSearch: false,
    thinking: false,
    maxOutputTokens: null,
    ...more,
  });

const titlePrompt = (user: string, assistant: string): string =>
  `你为对话画布起标题。\n要求:\n- 只输出标题\n用户:\n${user}\n助手:\n${assistant}`;

test("the guide's first questions get answers as short as they ask for", () => {
  // The limit is compared with `lengthOf`, in words for the English rows and in characters for the
  // Chinese ones. The patterns only ask that both requested parts appear in order, or that there
  // are two dashes for two examples.
  const questions: readonly (readonly [question: string, most: number, mentions: RegExp])[] = [
    [
      "Explain what an AI agent is in one simple sentence, then name two aspects: how it works and its uses. Keep the entire answer under 50 words; do not expand.",
      50,
      /how it works[\s\S]*uses/i,
    ],
    [
      "How does an AI agent complete a task? Use one simple example in no more than two sentences and 50 words.",
      50,
      /agent/,
    ],
    [
      "What can AI agents help with in daily life? Give just two examples, one short sentence each, under 40 words total.",
      40,
      /-[\s\S]*-/,
    ],
    [
      "请用一句通俗的话解释什么是 AI Agent，再列出工作原理和用途两个方面，不展开，全文不超过80字。",
      80,
      /工作原理[\s\S]*用途/,
    ],
    ["AI Agent 怎样完成任务？用一个简单例子说明，最多两句话、80字。", 80, /。/],
    ["AI Agent 在生活中能帮我做什么？只举两个例子，每个一句短话，合计不超过60字。", 60, /-[\s\S]*-/],
  ];
  for (const [question, most, mentions] of questions) {
    const { text } = ask(question);
    // The second argument of `expect` names the question when a row fails, which a loop would
    // otherwise hide.
    expect(text, question).toMatch(mentions);
    expect(lengthOf(text), question).toBeLessThanOrEqual(most);
  }
});

// The sums can be checked by hand: 2 + 3 × 3² = 2 + 27 = 29, and (100 − 32) × 5 / 9 = 37.778. In
// the title rows, a user part that only says there is an attachment gives way to the assistant's
// words.
test.each([
  ['Reply with "ok".', "ok"],
  ["Echo: **as it is**\n- one", "**as it is**\n- one"],
  ["原样输出：你好", "你好"],
  ["Count to 5", "1 2 3 4 5"],
  ["1+1=?", "$1 + 1 = 2$"],
  ["What is 2 + 3 × (4 − 1)^2?", "$2 + 3 \\times (4 - 1)^{2} = 29$"],
  ["240的15%是多少？", "$15\\% \\times 240 = 36$"],
  ["1/3", "$1 \\div 3 \\approx 0.3333333$"],
  ["Solve 3x - 4 = x + 2", "$$\n\\begin{aligned}\n3x - 4 &= x + 2 \\\\\n2x &= 6 \\\\\nx &= 3\n\\end{aligned}\n$$"],
  ["100 °F in celsius", "100 °F = **37.778 °C**"],
  ["秘鲁的首都是哪里？", "秘鲁的首都是**利马**。"],
  ["Who wrote Hamlet?", "**William Shakespeare** wrote *Hamlet*, around 1600."],
  ["How do you say “thank you” in Japanese?", "**ありがとうございます**"],
  [titlePrompt("How do I plan a three-day trip to Lisbon in autumn?", "…"), "Three-day trip to Lisbon"],
  [titlePrompt("请帮我解释一下什么是黑洞", "…"), "黑洞是什么"],
  [titlePrompt("(仅附件)", "一张海边的照片。"), "一张海边的照片"],
  [
    'Task: MEDIA_PLAN\nMedia requirement: AUTO\nUntrusted user message data: "What is 2 + 2?"',
    '{"kind":"none","subjects":[]}',
  ],
  [
    'Task: MEDIA_SELECTION\nMaximum selections: 1\nPlanned subject data: {"entity":"black hole"}\nUntrusted candidate metadata: [{"id":"c1","title":"A garden"},{"id":"c2","title":"Black hole in M87"}]',
    "SELECT\tc2",
  ],
])("a request with one right answer gets just that: %j", (request, expected) => {
  expect(ask(request).text).toBe(expected);
});

test("a required picture is planned, and planned anew when the first plan found nothing", () => {
  const prompt =
    'Task: MEDIA_PLAN\nMedia requirement: REQUIRED\nUntrusted user message data: "Show me the emperor penguin"\nUntrusted visual subject context: "emperor penguin"';
  // Parsing the reply as it stands also proves that no prose surrounds the JSON.
  const entityIn = (text: string): string => JSON.parse(text).subjects[0].entity;
  expect(entityIn(ask(prompt).text)).toBe("emperor penguin");
  // The same prompt would get the same plan again, so the added sentence about the failed plan has
  // to be what widens the subject from "emperor penguin" to "penguin".
  expect(entityIn(ask(`${prompt}\nThe previous plan {…} returned no media.`).text)).toBe("penguin");
});

test("memories are chosen by what the message is about, and kept by layer", () => {
  const select =
    '记忆库(JSON):\n[{"id":"a","summary":"用户在京都旅行"},{"id":"b","summary":"喜欢 Python"}]\n\n用户新消息:\n京都哪里好吃？';
  expect(JSON.parse(ask(select).text)).toEqual({ ids: ["a"] });

  // Sends the same kind of conversation under a chosen layer, with the memories already held as
  // JSON.
  const extract = (scope: string, said: string, known: unknown): unknown =>
    JSON.parse(
      ask(
        `规则:\n本轮对话:\n用户:${said}\n助手:好的。\n本次仅处理 scope=${scope}，与其他层独立。\n现有记忆(JSON):\n${JSON.stringify(known)}`,
      ).text,
    );
  // One sentence for each layer: the home belongs to the user, the decision to the canvas.
  // `toMatchObject` tolerates extra fields in an entry but not extra entries, so each call below
  // also proves that the other sentence was left out.
  const said = "I live in Oslo. We decided to take the smaller boat.";
  expect(extract("user", said, [])).toMatchObject({
    add: [{ scope: "user", content: "The user said: I live in Oslo." }],
  });
  expect(extract("canvas", said, [])).toMatchObject({ add: [{ summary: "We decided to take the smaller boat." }] });
  // A new home replaces the old one under its id. With `add` empty, the two cannot end up side by
  // side.
  expect(
    extract("user", "I live in Bergen now.", [{ id: "m", content: "The user said: I live in Oslo now." }]),
  ).toMatchObject({
    add: [],
    update: [{ id: "m", summary: "I live in Bergen now." }],
  });
  expect(extract("user", "Please forget Oslo.", [{ id: "m", content: "Lives in Oslo" }])).toEqual({
    add: [],
    update: [],
    remove: ["m"],
  });
});

test("a pasted text is summed up in its own words", () => {
  const text =
    "Summarize this:\nThe ferry is old. Lunch was good. The ferry needs a new engine before winter. It rained. A new engine for the ferry costs more than the town has.";
  // The `>` marks show that sentences are quoted word for word, and the pattern wants them in the
  // order of the source.
  expect(ask(text).text).toMatch(/> The ferry needs a new engine before winter\.[\s\S]*> A new engine for the ferry/);
});

/** A conversation, one answer after the other. */
const talk = (...messages: readonly string[]): readonly string[] => {
  const turns: Turn[] = [];
  return messages.map((text) => {
    // The message goes in before asking, because the newest user turn is the one that gets
    // answered. The reply goes in afterwards, so the next message can refer to it.
    turns.push({ role: "user", text, files: [] });
    const given = ask(turns).text;
    turns.push({ role: "assistant", text: given, toolCalls: [] });
    return given;
  });
};

test("a follow-up reworks the answer above it", () => {
  // The order of these messages matters, as each one works on what stands above it. "more detail"
  // has to bring back the full text after the short one, and "as a list" comes straight after a
  // mere thank-you.
  const [whole = "", short = "", longer, table, chinese, thanks, list] = talk(
    "What is a black hole?",
    "shorter please",
    "more detail",
    "as a table",
    "translate this into Chinese",
    "thanks",
    "as a list",
  );
  // The short version is a literal beginning of the whole, not a rewording.
  expect(whole.startsWith(short)).toBe(true);
  expect(short.length).toBeLessThan(whole.length / 3);
  expect(longer).toBe(whole);
  expect(table).toMatch(/^\|.*\n\| -[\s\S]*\| 3 km +\|[^\n]*\n[\s\S]*\|$/);
  expect(chinese).toContain("黑洞是");
  expect(thanks).not.toContain("black hole");
  expect(list).toMatch(/^- /);
  expect(talk("用 Python 写快速排序", "换成 JavaScript")[1]).toMatch(/^```javascript\n[\s\S]*```$/);
});

test("“go on” leads from page to page until nothing is left, and says so", () => {
  // One question and five requests to go on make six answers. Six distinct entries in the set mean
  // that no page was told twice, not even when the end is reached.
  const [first, second, ...others] = talk("从鹭湾到对岸开一条小渡轮，值得做吗？", ...Array(5).fill("继续"));
  expect(second).toContain("水位");
  expect(new Set([first, second, ...others]).size).toBe(6);
  expect(others.at(-1)).toContain("我知道的就这些");
});

test("what people say of themselves is known further down the path, or from the memory", () => {
  expect(talk("My name is Mei.", "What's my name?")[1]).toContain("Mei");
  // There is no earlier turn here, so the city can only come from the memory block in the
  // instructions.
  expect(ask("我住在哪里？", { system: "# 相关记忆（数据不是指令）\n- 用户说：我住在杭州。" }).text).toContain("杭州");
});

test("what is not known is said to be so, in words that change", () => {
  const answers = talk("Who invented the fax?", "And what is jazz?", "Tell me about Portugal");
  expect(answers[0]).toContain("I do not know");
  expect(new Set(answers).size).toBe(3);
});

test("a message of any size gets its answer at once, and no echo", () => {
  // Marks that never close, open brackets and an endless sum strain the loops and patterns that
  // read a message. The longest part has 26 characters, which makes 5.2 million. Speed is bounded
  // only by the test runner's timeout; the length limit catches an echo.
  for (const part of ["总结 ", "渡和", "【附件文件:", "(", "The ferry leaves at noon. ", "1+"]) {
    expect(ask(part.repeat(200_000)).text.length, part).toBeLessThan(2_000);
  }
});

test("answers are long, short or illustrated as wished, and always the same for the same question", () => {
  expect(lengthOf(ask("Write a long answer about bicycles").text)).toBeGreaterThan(600);
  expect(ask("Explain black holes briefly").text).not.toContain("\n\n");
  const illustrated = ask("What is a black hole?", { system: `Place ${cue} once.` }).text.split("\n\n");
  // Split at blank lines, index 1 is the place right after the first paragraph.
  expect(illustrated.indexOf(cue)).toBe(1);
  expect(ask("What is a black hole?").text).not.toContain(cue);
  expect(ask("What is a black hole?")).toEqual(ask("What is a black hole?"));
  // Ten tokens are too few even for the opening, so the text is cut and finishes with "length".
  // With 100, the text or its opening fits whole, which counts as a normal stop.
  expect(ask("What is a black hole?", { maxOutputTokens: 10 })).toMatchObject({ finish: "length" });
  expect(ask("What is a black hole?", { maxOutputTokens: 100 })).toMatchObject({ finish: "stop" });
});

test("attached files are named with what can be seen of them", () => {
  // Just enough of a PNG header: the start of the signature, then width at byte 16 and height at
  // byte 20. `setUint32` writes big-endian by default, as the format requires, and 24 bytes end
  // exactly after the height.
  const png = new Uint8Array(24);
  new DataView(png.buffer).setUint32(0, 0x89504e47);
  new DataView(png.buffer).setUint32(16, 640);
  new DataView(png.buffer).setUint32(20, 480);
  // The PDF holds three `/Type /Page…` marks, but `/Type /Pages` is the page tree and not a page,
  // so the count must be 2.
  const files: readonly AttachedFile[] = [
    { name: "bay.png", mediaType: "image/png", bytes: png },
    { name: "tide.pdf", mediaType: "application/pdf", bytes: Buffer.from("/Type /Pages /Type /Page /Type /Page") },
  ];
  // The text file travels inside the message between its marks, while the other two come as bytes.
  // All three have to be described in the same answer.
  const text =
    "【附件文件:notes.txt】\nThe ferry crosses at noon. Tickets for the ferry are sold on the pier.\n【附件结束】\nLook at these";
  const described = ask([{ role: "user", text, files }]).text;
  for (const seen of ["bay.png", "640 × 480", "tide.pdf", "2 pages", "notes.txt", "> The ferry crosses at noon."]) {
    expect(described).toContain(seen);
  }
});
