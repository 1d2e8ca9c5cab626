/*
 * Translates between Gemini-shaped JSON and the neutral questions and answers of the emulator.
 * `read` checks a request and turns its contents into turns; `write` tells the answer in chunks as
 * its steps arrive, while `whole` puts it in one body. Both close with the same helpers for finish
 * reason and usage, so the two forms agree on them. Nothing is kept between requests: ids of tool
 * calls are counted anew from the contents sent.
 */
import type { Answer, AttachedFile, ToolCall, Turn, WebSearch } from "../answers/question.ts";
import { alwaysThinks } from "../known-models.ts";
import { bytesOf, type Fields, fieldsOf, listOf, numberOf, textIn, textOf } from "../read-json.ts";
import { geminiErrors as errors } from "./vendor-errors.ts";
import { event, newId, VendorError, type VendorProtocol } from "./vendor-protocol.ts";

/** Gemini's generate-content calls: the model stands in the path, and tool calls have names but no ids. */
export const geminiContent: VendorProtocol = {
  handles: (path) => call.test(path),

  read: (path, body) => {
    // "/models/gemini-2.5-pro:streamGenerateContent" gives the model "gemini-2.5-pro" and asks for
    // a stream. A path that does not match gives an empty model instead of a crash.
    const [, model = "", method] = call.exec(path) ?? [];
    // `listOf` turns a missing or mistyped field into an empty list, so those are refused here as
    // well.
    if (listOf(body.contents).length === 0)
      throw new VendorError(errors.badRequest("* contents: contents is not specified"));
    const settings = fieldsOf(body.generationConfig);
    const thinking = fieldsOf(settings.thinkingConfig);
    // Being present is enough for a refusal, whatever the level says.
    if (thinking.thinkingLevel !== undefined && /^gemini-2/.test(model)) {
      throw new VendorError(errors.badRequest("Thinking level is not supported for this model."));
    }
    if (thinking.thinkingLevel === "minimal" && alwaysThinks(model)) {
      throw new VendorError(errors.badRequest("Thinking level MINIMAL is not supported for this model."));
    }
    // Only the number 0 is refused; a missing budget passes.
    if (thinking.thinkingBudget === 0 && /^gemini-2\.5-pro/.test(model)) {
      throw new VendorError(errors.badRequest("Budget 0 is invalid. This model only works in thinking mode."));
    }
    // Mode NONE hides the declared functions below but leaves web search on, since that is read
    // from the same tools separately.
    const mayCall = fieldsOf(fieldsOf(body.toolConfig).functionCallingConfig).mode !== "NONE";
    const tools = listOf(body.tools).map(fieldsOf);
    return {
      streamed: method === "streamGenerateContent",
      question: {
        model,
        system: textIn(fieldsOf(body.systemInstruction).parts),
        turns: readTurns(listOf(body.contents).map(fieldsOf)),
        tools: tools
          .flatMap((tool) => (mayCall ? listOf(tool.functionDeclarations).map(fieldsOf) : []))
          .map(({ name, parameters, parametersJsonSchema }) => ({
            name: textOf(name),
            parameters: parametersJsonSchema ?? parameters,
          })),
        webSearch: tools.some((tool) => tool.googleSearch !== undefined),
        thinking: thinking.includeThoughts === true,
        maxOutputTokens: numberOf(settings.maxOutputTokens),
      },
    };
  },

  async *write({ question: { model } }, answer, steps) {
    // Made once, so that all chunks of a stream share one response id.
    const head = { modelVersion: model, responseId: newId("") };
    // `more` lands inside the candidate, `usage` beside the candidates.
    const say = (parts: readonly Fields[], more: Fields = {}, usage: Fields = {}): string =>
      event({ candidates: [{ content: { role: "model", parts }, index: 0, ...more }], ...usage, ...head });
    for await (const step of steps) {
      // Steps of a search match none of these branches; what was found is told with the last
      // chunk.
      if (step.type === "thinking") yield say([{ text: step.text, thought: true }]);
      if (step.type === "text") yield say([{ text: step.text }]);
      if (step.type === "tool-call") yield say([callPart(step.call)]);
    }
    // Sent even when no step came, because it alone carries the finish reason, the grounding and
    // the usage.
    yield say([{ text: "" }], ending(answer), usageOf(answer));
  },

  whole: ({ question: { model } }, answer) => {
    const parts = [
      ...(answer.thinking ? [{ text: answer.thinking, thought: true }] : []),
      ...(answer.text ? [{ text: answer.text }] : []),
      ...answer.toolCalls.map(callPart),
    ];
    const candidates = [{ content: { role: "model", parts }, index: 0, ...ending(answer) }];
    return { candidates, ...usageOf(answer), modelVersion: model, responseId: newId("") };
  },

  errors,
};

/**
 * Without the `g` flag, `test` and `exec` keep no position between calls, so one pattern can serve
 * all requests.
 */
const call = /^\/models\/([^/:]+):(generateContent|streamGenerateContent)$/;

/** Clients hand the signature back with the call, unread. */
const callPart = ({ name, input }: ToolCall) => ({
  functionCall: { name, args: input },
  thoughtSignature: "ZW11bGF0ZWQ=",
});

const ending = ({ finish, search }: Answer) => ({
  finishReason: finish === "length" ? "MAX_TOKENS" : "STOP",
  ...(search ? { groundingMetadata: grounding(search) } : {}),
});

const grounding = ({ query, sources }: WebSearch) => ({
  webSearchQueries: [query],
  groundingChunks: sources.map(({ title, url }) => ({ web: { title, uri: url } })),
  groundingSupports: [],
});

/**
 * `output` includes the thoughts, which Gemini counts apart: input 10 and output 50 with 20 of
 * thinking give 30 for candidates, 20 for thoughts and 60 in total.
 */
const usageOf = ({ usage: { input, output, thinking } }: Answer) => ({
  usageMetadata: {
    promptTokenCount: input,
    candidatesTokenCount: output - thinking,
    thoughtsTokenCount: thinking,
    totalTokenCount: input + output,
  },
});

/** Results are matched to calls by name and order, since neither has an id. */
const readTurns = (contents: readonly Fields[]): readonly Turn[] => {
  // Kept outside the callback so that numbering runs on across turns: the second response of the
  // conversation gets "1", the id of the second call. Dropped or reordered contents would break
  // the pairs.
  const counts = { call: 0, result: 0 };
  return contents.flatMap(({ role, parts: list }): readonly Turn[] => {
    const parts = listOf(list).map(fieldsOf);
    // Thoughts that the client sends back must not pass for spoken words.
    const text = textIn(parts.filter(({ thought }) => thought !== true));
    if (role === "model") {
      const toolCalls = parts
        .filter(({ functionCall }) => functionCall)
        .map(({ functionCall }): ToolCall => {
          const { name, args } = fieldsOf(functionCall);
          return { id: String(counts.call++), name: textOf(name), input: fieldsOf(args) };
        });
      return [{ role: "assistant", text, toolCalls }];
    }
    const results = parts
      .filter(({ functionResponse }) => functionResponse)
      .map(({ functionResponse }): Turn => {
        const { response } = fieldsOf(functionResponse);
        // `{ content: "ok" }` gives "ok", while `{ result: 5 }` has no content and is told whole,
        // as `{"result":5}`.
        const { content = response } = fieldsOf(response);
        // `JSON.stringify(undefined)` is no string, so a missing response becomes "null".
        const output = typeof content === "string" ? content : JSON.stringify(content ?? null);
        return { role: "tool", callId: String(counts.result++), output };
      });
    const files = parts.flatMap((part) => readFile(part) ?? []);
    // Results go before the words that came with them. Contents of nothing but results add no
    // empty user turn.
    return [...results, ...(text || files.length > 0 ? [{ role: "user", text, files } as const] : [])];
  });
};

const readFile = ({ inlineData }: Fields): AttachedFile | null => {
  const { mimeType, data } = fieldsOf(inlineData);
  return data ? { name: "", mediaType: textOf(mimeType), bytes: bytesOf(data) } : null;
};
