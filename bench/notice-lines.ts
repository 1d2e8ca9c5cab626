import { translateNoticeLines } from "#engine/language/notice-lines.ts";

/** Keeping an answer of 100,000 characters translated while it streams in, beside merely reading each state of it. */
const paragraph =
  "潮汐由月亮和太阳的引力引起。The sea rises twice a day.\n\n```ts\nconst tides = 2;\n```\n- 大潮\n- 小潮\n";
const answer = `正在压缩上下文\n${paragraph.repeat(2_000)}`.slice(0, 100_000);
const pieceLength = 20;

const stream = (show: (text: string) => unknown): number => {
  const started = performance.now();
  let text = "";
  for (let start = 0; start < answer.length; start += pieceLength) {
    text += answer.slice(start, start + pieceLength);
    show(text);
  }
  return ((performance.now() - started) * pieceLength) / answer.length;
};

for (let round = 1; round <= 3; round += 1) {
  const reading = stream((text) => text.lastIndexOf("\n"));
  const translating = stream((text) => translateNoticeLines(text).lastIndexOf("\n"));
  console.log(
    `notice lines: ${translating.toFixed(3)} ms a piece, ${(translating / reading).toFixed(1)} times reading it`,
  );
}
