/*
 * Chooses the tool calls that the emulated model makes next and, once there are none left, turns
 * what came back into a Markdown answer. Nothing is remembered between rounds: each one is worked
 * out anew from the turns since the newest user message, where calls already made are recognised
 * by name. The tool outputs are read as JSON into one set of notes, which serves both to choose
 * the file to read and to write the answer.
 */
import { type Fields, fieldsOf, listOf, numberOf, parseFields, textOf } from "../read-json.ts";
import type { Asked } from "./asked.ts";
import { keywords, sharedKeywords } from "./language.ts";
import type { OfferedTool, Question, ToolCall } from "./question.ts";

/**
 * The next tools to call before this question can be answered; none when enough is known. In a connected repository
 * that is a look round, a search, and a read of the file that promises most. Other tools are called when named.
 */
export const nextToolCalls = ({ turns, tools }: Question, asked: Asked): readonly ToolCall[] => {
  const sinceQuestion = turns.slice(turns.findLastIndex((turn) => turn.role === "user"));
  const made = sinceQuestion.flatMap((turn) => (turn.role === "assistant" ? turn.toolCalls : []));
  // The id is unique within a round as long as tool names are, and the growing number of turns
  // sets rounds apart. The given input is spread last, so it wins over the values made up for
  // required fields.
  const call = (tool: OfferedTool, input: Readonly<Record<string, unknown>>): ToolCall => ({
    id: `call_${turns.length}_${tool.name}`,
    name: tool.name,
    input: { ...requiredInput(tool, asked.text), ...input },
  });
  const find = (name: string): OfferedTool | undefined => tools.find((tool) => tool.name === name);

  const list = find("codebase_list_files");
  const search = find("codebase_search");
  const read = find("codebase_read_file");
  // Only the first round lists and searches, both at once. The search is left out when no such
  // tool is offered or the question yields no term.
  if (made.length === 0 && list) {
    const term = searchTerm(asked.text);
    return [call(list, { depth: 3 }), ...(search && term ? [call(search, { query: term, max_results: 20 })] : [])];
  }
  // One file is read per question. If the notes offer no path, control falls through to the tools
  // named in the question.
  if (read && !made.some(({ name }) => name === read.name)) {
    const path = fileToRead(repositoryNotes(sinceQuestion), asked.text);
    if (path) return [call(read, { path })];
  }
  // A tool counts as named when its name occurs anywhere in the message. Each is called once, so
  // this list runs empty in the end, and that is the sign for `answer` to start writing.
  const named = tools.filter(({ name }) => asked.text.includes(name) && !made.some((earlier) => earlier.name === name));
  return named.map((tool) => call(tool, {}));
};

/** What the tools have brought, as an answer. Null when no tool was called for this question. */
export const describeFindings = ({ turns }: Question, { text, language }: Asked): string | null => {
  const sinceQuestion = turns.slice(turns.findLastIndex((turn) => turn.role === "user"));
  const outputs = sinceQuestion.flatMap((turn) => (turn.role === "tool" ? [turn.output] : []));
  // Null lets `writeText` go on to its other sources.
  if (outputs.length === 0) return null;
  const notes = repositoryNotes(sinceQuestion);
  const { workspace, entries, matches, file } = notes;
  const zh = language === "zh";
  // Outputs without any entries, matches or file content are shown as they came, each in its own
  // block.
  if (entries.length === 0 && matches.length === 0 && !file) {
    return [zh ? "工具的回答是：" : "The tools answered:", ...outputs.map((output) => fenced(output))].join("\n\n");
  }
  // Built even when no file was read, hence the optional chaining; it is used only when there is
  // one.
  const found = zh
    ? `答案最可能在 **${workspace}** 的 \`${file?.path}\` 里，这个文件共 ${file?.totalLines} 行。`
    : `In **${workspace}**, \`${file?.path}\` (lines: ${file?.totalLines}) is the place to look.`;
  const notFound = zh
    ? `我看了 **${workspace}** 的目录，没有找到和问题直接对应的文件。`
    : `I looked through **${workspace}** and found no file that answers this by itself.`;
  const sections = file ? [found, excerpt(file, text)] : [notFound];
  // Both helpers return an empty list when they have nothing, so no heading stands without
  // content.
  return [...sections, ...occurrences(notes, zh), ...layout(notes, zh)].join("\n\n");
};

const occurrences = ({ matches }: RepositoryNotes, zh: boolean): readonly string[] => {
  // Backticks in a found line would open a code span in the list, so they become apostrophes.
  const lines = matches.map(({ path, line, text }) => `- \`${path}:${line}\` ${text.replaceAll("`", "'")}`);
  return lines.length > 0 ? [zh ? "## 出现的地方" : "## Where it occurs", lines.slice(0, 6).join("\n")] : [];
};

const layout = ({ entries }: RepositoryNotes, zh: boolean): readonly string[] => {
  // Only top folders match: `dir src` gives `src`, while `dir src/lib` is dropped because of its
  // slash.
  const folders = entries.flatMap((entry) => /^dir +([^/]+)$/.exec(entry)?.[1] ?? []);
  const rows = folders.map((folder) => {
    // Files in deeper folders count towards their top folder, so `file src/lib/a.ts` adds one to
    // `src`. The number covers what the listing showed, not the whole repository.
    const files = entries.filter((entry) => entry.startsWith(`file ${folder}/`));
    return `| \`${folder}/\` | ${files.length} |`;
  });
  const head = zh ? "| 目录 | 看到的文件 |" : "| Folder | Files seen |";
  return rows.length > 0
    ? [zh ? "## 仓库的结构" : "## How it is laid out", [head, "|---|---|", ...rows].join("\n")]
    : [];
};

/**
 * Merged from all outputs of the current question. Lists are empty rather than missing, and `file`
 * is null until one has been read. Entries keep their `dir ` or `file ` prefix, which the layout
 * and the choice of a file depend on.
 */
interface RepositoryNotes {
  readonly workspace: string;
  readonly entries: readonly string[];
  readonly matches: readonly { readonly path: string; readonly line: number; readonly text: string }[];
  readonly file: FileRead | null;
}

interface FileRead {
  readonly path: string;
  /**
   * As reported by the tool, not counted from `content`; 0 when it was not reported.
   */
  readonly totalLines: number;
  readonly content: string;
}

/** Everything that the repository tools have told since the question. */
const repositoryNotes = (turns: Question["turns"]): RepositoryNotes => {
  const results = turns.flatMap((turn) => (turn.role === "tool" ? [parseFields(turn.output)] : []));
  const matches = results.flatMap((result) => listOf(result.matches).map(fieldsOf));
  // The last output with text content wins if there are several.
  const file = results.findLast(({ content }) => typeof content === "string");
  return {
    workspace: results.map((result) => textOf(result.workspace)).find(Boolean) ?? "repository",
    entries: results.flatMap((result) => listOf(result.entries).map(textOf)),
    matches: matches.map(({ path, line, text }) => ({
      path: textOf(path),
      line: numberOf(line) ?? 1,
      text: textOf(text),
    })),
    file: file
      ? { path: textOf(file.path), totalLines: numberOf(file.totalLines) ?? 0, content: textOf(file.content) }
      : null,
  };
};

/** A name from the code if the question holds one, else its longest Latin word. */
const searchTerm = (text: string): string | undefined =>
  /`([^`]+)`/.exec(text)?.[1] ??
  /\b(?:[a-z]+[A-Z]\w*|\w+_\w+|[A-Z][a-z]+[A-Z]\w*)\b/.exec(text)?.[0] ??
  [...keywords(text)].filter((word) => /^[a-z]/.test(word)).toSorted((one, other) => other.length - one.length)[0];

/**
 * Goes from the surest hint to the weakest: a path written in the question, a search hit outside
 * tests, Markdown and lock files, a path that shares a word with the question, a readme, a usual
 * entry point, and then the first file. Undefined only when the listing has no files and no hit
 * qualifies.
 */
const fileToRead = ({ entries, matches }: RepositoryNotes, text: string): string | undefined => {
  // Cutting five characters removes the `file ` prefix, so `file src/a.ts` becomes `src/a.ts`.
  const files = entries.filter((entry) => entry.startsWith("file ")).map((entry) => entry.slice(5).trim());
  return (
    files.find((path) => text.includes(path)) ??
    matches.find(({ path }) => !/test|\.md$|lock/.test(path))?.path ??
    files.find((path) => sharedKeywords(path.replace(/[/._-]/g, " "), text) > 0) ??
    files.find((path) => /^readme/i.test(path)) ??
    files.find((path) => /(?:main|index|app)\.\w+$|package\.json$/.test(path)) ??
    files[0]
  );
};

/** Twelve numbered lines round the first one that shares a word with the question. */
const excerpt = ({ path, content }: FileRead, text: string): string => {
  const lines = content.split("\n");
  // `findIndex` gives -1 when no line shares a word, and the maximum turns that into the top of
  // the file.
  const hit = Math.max(
    0,
    lines.findIndex((line) => sharedKeywords(line, text) > 0),
  );
  // A hit at index 7 shows indexes 5 to 16, twelve lines. At index 0 nothing stands before it, so
  // only ten remain.
  const shown = lines.slice(Math.max(0, hit - 2), hit + 10);
  // The file extension becomes the language of the block; without one the block has none.
  return fenced(shown.join("\n"), /\.(\w+)$/.exec(path)?.[1]);
};

const fenced = (text: string, language = ""): string => `\`\`\`${language}\n${text}\n\`\`\``;

/** The least input that a tool's schema accepts, with the question as text where any text will do. */
const requiredInput = ({ parameters }: OfferedTool, text: string): Fields => {
  const { required, properties } = fieldsOf(parameters);
  const names = listOf(required).map(textOf);
  // Optional parameters are left out altogether.
  return Object.fromEntries(names.map((name) => [name, valueFor(fieldsOf(fieldsOf(properties)[name]), text)]));
};

const valueFor = ({ type, enum: values, minimum }: Fields, text: string): unknown => {
  const [first] = listOf(values);
  // A fixed set of values comes before the type, since free text would not be among them.
  if (first !== undefined) return first;
  // Takes the first digits in the question, else the schema's minimum, else 1: "show 12 boats"
  // gives 12.
  if (type === "integer" || type === "number") return Number(/\d+/.exec(text)?.[0] ?? minimum ?? 1);
  return type === "boolean" ? true : type === "array" ? [] : type === "object" ? {} : text;
};
