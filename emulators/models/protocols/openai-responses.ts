/*
 * Builds a protocol for Responses-style calls around a given set of vendor errors. `read` refuses
 * what the model cannot do, then sorts the input items into system text and turns. `write` tells
 * the answer as numbered events, opening and finishing output items as the steps come, and `whole`
 * lists such items at once. Both use the same item builders; since these make a fresh id on each
 * call, the stream has to carry over the id it has already told.
 */
import type { Answer, AttachedFile, ToolCall, Turn, WebSearch } from "../answers/question.ts";
import { alwaysThinks, isReasoningModel } from "../known-models.ts";
import { bytesOf, type Fields, fieldsOf, listOf, numberOf, parseFields, textIn, textOf } from "../read-json.ts";
import { isInstruction } from "./chat-completions.ts";
import { event, newId, secondsNow, VendorError, type VendorErrors, type VendorProtocol } from "./vendor-protocol.ts";

/**
 * The Responses API of OpenAI, which Ark speaks too for its web search. Organizations that do not let OpenAI keep their
 * data have to send everything again, the thoughts in their sealed form.
 */
export const openAiResponses = (errors: VendorErrors, { keepsItems = true } = {}): VendorProtocol => ({
  handles: (path) => path === "/responses",

  read: (_, body) => {
    const model = textOf(body.model);
    if (!model) throw new VendorError(errors.badRequest("Missing required parameter: 'model'.", "model"));
    // An empty string counts as missing too, but an empty list passes and leaves the question
    // without turns.
    if (!body.input) throw new VendorError(errors.badRequest("Missing required parameter: 'input'.", "input"));
    const reasoning = fieldsOf(body.reasoning);
    const effort = textOf(reasoning.effort);
    // Any effort, even "none", is refused for a model that does not reason. When both options are
    // given, the error names the effort.
    if ((effort || body.thinking) && !isReasoningModel(model)) {
      const option = effort ? "reasoning.effort" : "thinking";
      throw new VendorError(
        errors.badRequest(`Unsupported parameter: '${option}' is not supported with this model.`, option),
      );
    }
    if ((effort === "none" || effort === "minimal") && alwaysThinks(model)) {
      const message = `Unsupported value: 'reasoning.effort' does not support '${effort}' with this model.`;
      throw new VendorError(errors.badRequest(message, "reasoning.effort"));
    }
    // A bare string is the short form of one user message, so everything after this deals with
    // items only.
    const items =
      typeof body.input === "string" ? [{ role: "user", content: body.input }] : listOf(body.input).map(fieldsOf);
    // Both kinds point to something only the server would hold: a reference has nothing but an id,
    // and reasoning without its sealed form cannot be restored.
    const lost = items.find(
      ({ type, encrypted_content: sealed }) => type === "item_reference" || (type === "reasoning" && !sealed),
    );
    // Where items are kept, such an item is let through, and `readTurn` passes over it when it has
    // no role.
    if (lost && !keepsItems) {
      const message = `Item with id '${textOf(lost.id)}' not found. Items are not persisted for Zero Data Retention organizations.`;
      throw new VendorError(errors.badRequest(message, "input"));
    }
    // Instructions may stand anywhere among the items. They are joined behind the top-level ones,
    // in order, and left out of the turns.
    const instructions = items.filter(isInstruction).map((item) => textIn(item.content));
    const tools = listOf(body.tools).map(fieldsOf);
    return {
      streamed: body.stream === true,
      sealsThoughts: listOf(body.include).includes("reasoning.encrypted_content"),
      question: {
        model,
        system: [textOf(body.instructions), ...instructions].filter(Boolean).join("\n\n"),
        turns: items.filter((item) => !isInstruction(item)).flatMap((item) => readTurn(item) ?? []),
        tools: tools
          .filter(({ type }) => type === "function" && body.tool_choice !== "none")
          .map(({ name, parameters }) => ({ name: textOf(name), parameters })),
        webSearch: tools.some(({ type }) => textOf(type).startsWith("web_search")),
        // Thoughts are only told as a summary, and OpenAI gives one only when asked.
        thinking: Boolean(reasoning.summary) || fieldsOf(body.thinking).type === "enabled",
        maxOutputTokens: numberOf(body.max_output_tokens),
      },
    };
  },

  async *write({ question: { model }, sealsThoughts }, answer, steps) {
    // Shared by the first and last events, so that id and time stay the same through the stream.
    const head = { id: newId("resp_"), object: "response", created_at: secondsNow(), model };
    // Holds finished items only. Its length is therefore the index of the item being told.
    const output: Item[] = [];
    let sequence = 0;
    // Numbers each event from 0 without gaps. All events must go through here, and be yielded in
    // the order they are made.
    const say = (type: string, fields: Fields): string => event({ type, sequence_number: sequence++, ...fields }, type);
    /** An event about the item that comes next in the output. */
    const tell = (type: string, fields: Fields): string => say(type, { output_index: output.length, ...fields });
    const finish = (item: Item): string => {
      // Told before the push, which moves the index on: the first item is done at 0, and what
      // follows is told at 1.
      const told = tell("response.output_item.done", { item });
      output.push(item);
      return told;
    };

    // Holds the live `output` list, but `event` turns it into JSON at once, so both opening events
    // show it empty.
    const response = { ...head, status: "in_progress", output, usage: null, error: null, incomplete_details: null };
    yield say("response.created", { response });
    yield say("response.in_progress", { response });
    let thought: Item | null = null;
    let message: Item | null = null;
    // Searching and found are separate steps about one item, so they need a common id.
    const searchId = newId("ws_");
    // Closes the open reasoning item, if there is one. Otherwise it gives an empty string, which
    // adds nothing to the stream, so callers need not check first.
    const endThought = (): string => {
      if (!thought) return "";
      const place = firstSummary(thought);
      // The closing events tell `answer.thinking` rather than the collected deltas. The new item
      // takes over the id under which it was opened.
      const item = { ...thoughtItem(answer.thinking, sealsThoughts), id: thought.id };
      thought = null;
      return (
        tell("response.reasoning_summary_text.done", { ...place, text: answer.thinking }) +
        tell("response.reasoning_summary_part.done", { ...place, part: thoughtPart(answer.thinking) }) +
        finish(item)
      );
    };
    for await (const step of steps) {
      if (step.type === "thinking") {
        // The first thinking step opens the item and its summary part; later ones add only a
        // delta.
        if (!thought) {
          thought = thoughtItem("", sealsThoughts);
          // Shown with an empty summary, because the next event adds the part.
          yield tell("response.output_item.added", { item: { ...thought, summary: [] } });
          yield tell("response.reasoning_summary_part.added", { ...firstSummary(thought), part: thoughtPart("") });
        }
        yield tell("response.reasoning_summary_text.delta", { ...firstSummary(thought), delta: step.text });
        continue;
      }
      // Any other step ends the thoughts. They must be finished before the next item is opened, or
      // both would be told at the same index.
      yield endThought();
      if (step.type === "searching") {
        const item = { ...searchItem(step.search, searchId), status: "in_progress" };
        yield tell("response.output_item.added", { item });
        yield tell("response.web_search_call.in_progress", { item_id: item.id });
        yield tell("response.web_search_call.searching", { item_id: item.id });
      } else if (step.type === "found") {
        const item = searchItem(step.search, searchId);
        yield tell("response.web_search_call.completed", { item_id: item.id });
        yield finish(item);
      } else if (step.type === "text") {
        // Opened by the first text only, with no content until the part is added.
        if (!message) {
          message = messageItem("", null);
          yield tell("response.output_item.added", { item: { ...message, content: [] } });
          yield tell("response.content_part.added", { ...firstPart(message), part: textPart("", null) });
        }
        yield tell("response.output_text.delta", { ...firstPart(message), delta: step.text, logprobs: [] });
      } else {
        // The input is known in full, so the arguments go out as a single delta, after the item
        // was shown with none.
        const item = callItem(step.call);
        const place = { item_id: item.id };
        yield tell("response.output_item.added", { item: { ...item, arguments: "", status: "in_progress" } });
        yield tell("response.function_call_arguments.delta", { ...place, delta: item.arguments });
        yield tell("response.function_call_arguments.done", { ...place, arguments: item.arguments });
        yield finish(item);
      }
    }
    yield endThought();
    if (message) {
      // Sources are cited from the finished answer, since their positions depend on the length of
      // the whole text.
      const part = textPart(answer.text, answer.search);
      for (const [index, annotation] of part.annotations.entries()) {
        const place = { ...firstPart(message), annotation_index: index };
        yield tell("response.output_text.annotation.added", { ...place, annotation });
      }
      yield tell("response.output_text.done", { ...firstPart(message), text: answer.text, logprobs: [] });
      yield tell("response.content_part.done", { ...firstPart(message), part });
      // Puts the opened id over the fresh one from `messageItem`, so clients can match the two.
      yield finish({ ...messageItem(answer.text, answer.search), id: message.id });
    }
    // Must agree with the status that `ending` puts in the same event.
    const ended = answer.finish === "length" ? "response.incomplete" : "response.completed";
    yield say(ended, { response: { ...head, ...ending(answer), output } });
  },

  // Takes the items from the answer in a fixed order: thoughts, search, message, tool calls. Empty
  // ones are left out, so the output may be an empty list.
  whole: ({ question: { model }, sealsThoughts }, answer) => ({
    id: newId("resp_"),
    object: "response",
    created_at: secondsNow(),
    model,
    ...ending(answer),
    output: [
      ...(answer.thinking ? [thoughtItem(answer.thinking, sealsThoughts)] : []),
      ...(answer.search ? [searchItem(answer.search)] : []),
      ...(answer.text ? [messageItem(answer.text, answer.search)] : []),
      ...answer.toolCalls.map(callItem),
    ],
  }),

  errors,
});

type Item = Fields & { readonly id: string };

/**
 * The index is fixed at 0 because `thoughtItem` makes just one summary part; the same holds for
 * the content of a message below.
 */
const firstSummary = ({ id }: Item) => ({ item_id: id, summary_index: 0 });
const firstPart = ({ id }: Item) => ({ item_id: id, content_index: 0 });

const thoughtPart = (text: string) => ({ type: "summary_text", text });
const thoughtItem = (text: string, isSealed = false) => ({
  type: "reasoning",
  id: newId("rs_"),
  summary: [thoughtPart(text)],
  ...(isSealed && { encrypted_content: "ZW11bGF0ZWQ=" }),
});

/**
 * A whole answer takes the default id, while the stream passes its own to keep it over several
 * events.
 */
const searchItem = ({ query, sources }: WebSearch, id = newId("ws_")) => ({
  type: "web_search_call",
  id,
  status: "completed",
  action: { type: "search", query, sources: sources.map(({ url }) => ({ type: "url", url })) },
});

/**
 * `id` names the output item, `call_id` the call itself. The client's result comes back with the
 * latter, so it has to be the id of the answer's own call.
 */
const callItem = ({ id, name, input }: ToolCall) => ({
  type: "function_call",
  id: newId("fc_"),
  call_id: id,
  name,
  arguments: JSON.stringify(input),
  status: "completed",
});

const messageItem = (text: string, search: WebSearch | null) => ({
  type: "message",
  id: newId("msg_"),
  status: "completed",
  role: "assistant",
  content: [textPart(text, search)],
});

/**
 * Each source cites the last character: a text of 10 gives 9 to 10, and an empty one 0 to 0 thanks
 * to the lower bound.
 */
const textPart = (text: string, search: WebSearch | null) => ({
  type: "output_text",
  text,
  annotations: (search?.sources ?? []).map(({ title, url }) => ({
    type: "url_citation",
    start_index: Math.max(0, text.length - 1),
    end_index: text.length,
    title,
    url,
  })),
  logprobs: [],
});

/**
 * Reasoning is a share of the output here, not an addition: input 10 and output 50 with 20 of
 * thinking give a total of 60.
 */
const ending = ({ finish, usage: { input, output, thinking } }: Answer) => ({
  status: finish === "length" ? "incomplete" : "completed",
  error: null,
  incomplete_details: finish === "length" ? { reason: "max_output_tokens" } : null,
  usage: {
    input_tokens: input,
    input_tokens_details: { cached_tokens: 0 },
    output_tokens: output,
    output_tokens_details: { reasoning_tokens: thinking },
    total_tokens: input + output,
  },
});

/**
 * Turns one input item into one turn, or null for kinds that say nothing to the model, such as
 * reasoning, which the caller drops.
 */
const readTurn = (item: Fields): Turn | null => {
  if (item.type === "function_call_output") {
    return { role: "tool", callId: textOf(item.call_id), output: textIn(item.output) };
  }
  if (item.type === "function_call") {
    // Arguments arrive as JSON in a string. Broken JSON, or JSON that is no object, becomes an
    // empty input.
    const call = { id: textOf(item.call_id), name: textOf(item.name), input: parseFields(item.arguments) };
    return { role: "assistant", text: "", toolCalls: [call] };
  }
  if (item.role === "assistant") return { role: "assistant", text: textIn(item.content), toolCalls: [] };
  if (item.role !== "user") return null;
  // Content given as a plain string has no parts, and so no files.
  const files = listOf(item.content).flatMap((part) => readFile(fieldsOf(part)) ?? []);
  return { role: "user", text: textIn(item.content), files };
};

/**
 * The type decides which field is read; parts of other types, and those without data, give null.
 */
const readFile = ({ type, image_url: image, filename, file_data: file }: Fields): AttachedFile | null => {
  const data = type === "input_image" ? image : type === "input_file" ? file : null;
  if (!data) return null;
  // "data:image/png;base64,…" gives "image/png". Data without such a beginning counts as a PDF.
  const mediaType = /^data:([^;,]+)/.exec(textOf(data))?.[1] ?? "application/pdf";
  return { name: textOf(filename), mediaType, bytes: bytesOf(data) };
};
