import type { Answer, AttachedFile, OfferedTool, ToolCall, Turn } from "../answers/question.ts";
import { isReasoningModel, onlyThinksStreamed, readsTextAlone, wantsThoughts } from "../known-models.ts";
import { bytesOf, type Fields, fieldsOf, listOf, numberOf, parseFields, textIn, textOf } from "../read-json.ts";
import { event, newId, secondsNow, VendorError, type VendorErrors, type VendorProtocol } from "./vendor-protocol.ts";

interface Dialect {
  readonly thinkingField: "reasoning_content" | "reasoning";
  /** Most know texts and images only. */
  readonly readsPdfs?: boolean;
  /** Not everybody can be told to leave the tools alone. */
  readonly toolChoice?: "heeded" | "ignored" | "refused";
}

/** Chat completions, as OpenAI began them and most others speak them. */
export const chatCompletions = (
  errors: VendorErrors,
  { thinkingField, readsPdfs = false, toolChoice = "heeded" }: Dialect,
): VendorProtocol => ({
  handles: (path) => path === "/chat/completions",

  read: (_, body) => {
    const model = textOf(body.model);
    if (!model) throw new VendorError(errors.badRequest("you must provide a model parameter", "model"));
    if (listOf(body.messages).length === 0) {
      throw new VendorError(errors.badRequest("Invalid 'messages': empty array.", "messages"));
    }
    const effort = textOf(body.reasoning_effort);
    const thinking = textOf(fieldsOf(body.thinking).type);
    const option = effort ? "reasoning_effort" : thinking ? "thinking" : null;
    if (option && !isReasoningModel(model)) {
      throw new VendorError(
        errors.badRequest(`Unsupported parameter: '${option}' is not supported with this model.`, option),
      );
    }
    if (onlyThinksStreamed(model) && body.stream !== true && body.enable_thinking !== false) {
      throw new VendorError(
        errors.badRequest("parameter.enable_thinking must be set to false for non-streaming calls"),
      );
    }
    const messages = listOf(body.messages).map(fieldsOf);
    const partTypes = messages.flatMap(({ content }) => listOf(content).map((part) => fieldsOf(part).type));
    if (!readsPdfs && partTypes.includes("file")) {
      throw new VendorError(errors.badRequest("Invalid value: 'file'. Supported values are: 'text', 'image_url'."));
    }
    if (readsTextAlone(model) && partTypes.includes("image_url")) {
      throw new VendorError(errors.badRequest("messages[1]: unknown variant `image_url`, expected `text`"));
    }
    if (body.tools && thinking !== "disabled" && messages.some((message) => wantsThoughts(model, message))) {
      throw new VendorError(
        errors.badRequest("The `reasoning_content` in the thinking mode must be passed back to the API."),
      );
    }
    if (toolChoice === "refused" && (body.tool_choice ?? "auto") !== "auto") {
      throw new VendorError(errors.badRequest("Invalid value: 'tool_choice' supports 'auto' only.", "tool_choice"));
    }
    const mayCall = toolChoice === "ignored" || body.tool_choice !== "none";
    return {
      streamed: body.stream === true,
      question: {
        model,
        system: messages
          .filter(isInstruction)
          .map((message) => textIn(message.content))
          .join("\n\n"),
        turns: messages.filter((message) => !isInstruction(message)).map(readTurn),
        tools: (mayCall ? listOf(body.tools) : []).map((tool) => readTool(fieldsOf(fieldsOf(tool).function))),
        webSearch: false,
        thinking: thinking === "enabled" || (thinking !== "disabled" && effort !== "" && effort !== "none"),
        maxOutputTokens: numberOf(body.max_completion_tokens) ?? numberOf(body.max_tokens),
      },
    };
  },

  async *write({ question: { model } }, answer, steps) {
    const head = { id: newId("chatcmpl-"), object: "chat.completion.chunk", created: secondsNow(), model };
    const chunk = (delta: Fields, finish: string | null = null): string =>
      event({ ...head, choices: [{ index: 0, delta, finish_reason: finish }] });
    yield chunk({ role: "assistant", content: "" });
    let calls = 0;
    for await (const step of steps) {
      if (step.type === "thinking") yield chunk({ [thinkingField]: step.text });
      if (step.type === "text") yield chunk({ content: step.text });
      if (step.type === "tool-call") yield chunk({ tool_calls: [{ index: calls++, ...writeCall(step.call) }] });
    }
    yield chunk({}, finishReason(answer));
    yield event({ ...head, choices: [], usage: usageOf(answer) });
    yield event("[DONE]");
  },

  whole: ({ question: { model } }, answer) => ({
    id: newId("chatcmpl-"),
    object: "chat.completion",
    created: secondsNow(),
    model,
    choices: [
      {
        index: 0,
        message: {
          role: "assistant",
          content: answer.toolCalls.length > 0 ? null : answer.text,
          ...(answer.thinking ? { [thinkingField]: answer.thinking } : {}),
          ...(answer.toolCalls.length > 0 ? { tool_calls: answer.toolCalls.map(writeCall) } : {}),
        },
        finish_reason: finishReason(answer),
      },
    ],
    usage: usageOf(answer),
  }),

  errors,
});

export const isInstruction = ({ role }: Fields): boolean => role === "system" || role === "developer";

const readTurn = (message: Fields): Turn => {
  if (message.role === "tool") {
    return { role: "tool", callId: textOf(message.tool_call_id), output: textIn(message.content) };
  }
  if (message.role !== "assistant") {
    const files = listOf(message.content).flatMap((part) => readFile(fieldsOf(part)) ?? []);
    return { role: "user", text: textIn(message.content), files };
  }
  const toolCalls = listOf(message.tool_calls).map((call): ToolCall => {
    const { id, function: called } = fieldsOf(call);
    return { id: textOf(id), name: textOf(fieldsOf(called).name), input: parseFields(fieldsOf(called).arguments) };
  });
  return { role: "assistant", text: textIn(message.content), toolCalls };
};

const readFile = (part: Fields): AttachedFile | null => {
  const { url } = fieldsOf(part.image_url);
  if (url) return { name: "", mediaType: /^data:([^;,]+)/.exec(textOf(url))?.[1] ?? "image/*", bytes: bytesOf(url) };
  const { data, format } = fieldsOf(part.input_audio);
  if (data) return { name: "", mediaType: `audio/${textOf(format)}`, bytes: bytesOf(data) };
  const { filename, file_data: file } = fieldsOf(part.file);
  if (file) return { name: textOf(filename), mediaType: "application/pdf", bytes: bytesOf(file) };
  return null;
};

const readTool = ({ name, parameters }: Fields): OfferedTool => ({ name: textOf(name), parameters });

const writeCall = ({ id, name, input }: ToolCall) => ({
  id,
  type: "function",
  function: { name, arguments: JSON.stringify(input) },
});

const finishReason = ({ finish }: Answer): string => (finish === "tool-calls" ? "tool_calls" : finish);

const usageOf = ({ usage: { input, output, thinking } }: Answer) => ({
  prompt_tokens: input,
  completion_tokens: output,
  total_tokens: input + output,
  completion_tokens_details: { reasoning_tokens: thinking },
});
