import { fieldsOf, listOf, parseFields, textOf } from "../read-json.ts";
import type { OfferedTool, Question, ToolCall, Turn } from "./question.ts";

/**
 * The tools to call before this question is answered, each once unless it says "Keep looking". In a repository a model looks round and searches, then
 * reads the file that it found. Any other tool is called when the message names it.
 */
export const nextToolCalls = (question: Question, text: string): readonly ToolCall[] => {
  const turns = turnsSinceQuestion(question);
  const called = turns.flatMap((turn) => (turn.role === "assistant" ? turn.toolCalls.map(({ name }) => name) : []));
  const call = (name: string, input: ToolCall["input"] = {}): readonly ToolCall[] =>
    question.tools
      .filter((tool) => tool.name === name && !called.includes(name))
      .map((tool) => ({
        id: `call_${called.length}_${name}`,
        name,
        input: { ...requiredInput(tool, text), ...input },
      }));

  const [firstTool] = question.tools;
  if (firstTool && /^keep looking\b/i.test(text)) {
    return [{ id: `call_${called.length}`, name: firstTool.name, input: requiredInput(firstTool, text) }];
  }
  const [term = ""] = text.match(/\w{4,}/g)?.toSorted((one, other) => other.length - one.length) ?? [];
  const first = [
    ...call("codebase_list_files", { depth: 4 }),
    ...(term ? call("codebase_search", { query: term }) : []),
  ];
  if (first.length > 0) return first;
  const path = fileFound(turns, term);
  return [
    ...(path ? call("codebase_read_file", { path }) : []),
    ...question.tools.flatMap(({ name }) => (text.includes(name) ? call(name) : [])),
  ];
};

/** The newest message, and what tools were called and returned for it. */
export const turnsSinceQuestion = ({ turns }: Question): readonly Turn[] =>
  turns.slice(turns.findLastIndex(({ role }) => role === "user"));

const fileFound = (turns: readonly Turn[], term: string): string | undefined => {
  const results = turns.map((turn) => parseFields(turn.role === "tool" ? turn.output : ""));
  const [match] = results.flatMap(({ matches }) => listOf(matches).map(fieldsOf));
  const files = results.flatMap(({ entries }) =>
    listOf(entries).flatMap((entry) => /^file +(.+)$/.exec(textOf(entry))?.[1] ?? []),
  );
  return match ? textOf(match.path) : (files.find((path) => path.includes(term)) ?? files[0]);
};

/** The least input that the tool's schema accepts. */
const requiredInput = ({ parameters }: OfferedTool, text: string): ToolCall["input"] => {
  const { required, properties } = fieldsOf(parameters);
  const byType: ToolCall["input"] = { integer: 1, number: 1, boolean: true, array: [], object: {} };
  return Object.fromEntries(
    listOf(required).map((name) => {
      const { type, enum: values } = fieldsOf(fieldsOf(properties)[textOf(name)]);
      return [textOf(name), listOf(values)[0] ?? byType[textOf(type)] ?? text];
    }),
  );
};
