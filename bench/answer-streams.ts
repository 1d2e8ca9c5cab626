import { createChatCompletionsParser } from "#engine/chat/client/ark/chat-parser.ts";
import { createResponsesStreamParser } from "#engine/chat/client/ark/responses-parser.ts";

/** Reading streamed answers in small pieces, as they arrive: one of four times the length should take four times as long. */
const lengths = [50_000, 200_000] as const;
const word = "潮汐 tides ";
const arrivesIn = 100;

const data = (event: object): string => `data: ${JSON.stringify(event)}\n\n`;

const streams = {
  chat: (words: number) =>
    data({ choices: [{ delta: { content: word } }] }).repeat(words) + data({ choices: [{ finish_reason: "stop" }] }),
  search: (words: number) =>
    data({ type: "response.web_search_call.completed" }) +
    data({ type: "response.output_text.delta", delta: word }).repeat(words) +
    data({ type: "response.completed", response: { output_text: word.repeat(words) } }),
};
const parsers = { chat: createChatCompletionsParser, search: createResponsesStreamParser };

const read = (kind: keyof typeof streams, words: number): number => {
  const stream = streams[kind](words);
  let shown = 0;
  const started = performance.now();
  const parser = parsers[kind](
    (text) => {
      shown += text.length;
    },
    () => undefined,
  );
  for (let start = 0; start < stream.length; start += arrivesIn) parser.push(stream.slice(start, start + arrivesIn));
  const { text } = parser.finish();
  const time = performance.now() - started;
  if (text.length !== words * word.length || shown !== text.length) throw new Error("The answer is not whole");
  return time;
};

for (const kind of ["chat", "search"] as const) {
  for (const words of lengths) read(kind, words);
  const [short, long] = lengths.map((words) => Math.min(...Array.from({ length: 5 }, () => read(kind, words))));
  console.log(
    `${kind} stream: ${long?.toFixed(0)} ms, ${((long ?? 0) / (short ?? 1)).toFixed(1)} times the shorter one`,
  );
}
