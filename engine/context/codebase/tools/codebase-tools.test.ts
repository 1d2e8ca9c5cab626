/*
 * Runs the three codebase tools against a real CodebaseStore, with an IndexedDB in memory and a
 * fetch that answers from a table of files. The set-up registers one repository, attaches it to a
 * canvas and takes the tools the store gives for that canvas. The tests share this store and go
 * through call, which fills in the workspace. The import of the database stands first so that its
 * globals exist before the store's module loads.
 */
import "fake-indexeddb/auto";
import { beforeAll, expect, test } from "vitest";
import { codebaseFailures } from "#engine/language/failures/codebase-failures.ts";
import { interceptedTarget } from "#engine/platform/web-view-http.ts";
import { failureText } from "#engine/shared/failures.ts";
import { newId } from "#engine/shared/identifiers.ts";
import { CodebaseStore } from "../codebase-store.ts";
import type { ModelTool } from "../model-tool.ts";
import { oddArchive } from "../testing/odd-archive.ts";

/**
 * Counts from 1 and adds no closing line break, so the number of lines is exactly the count.
 */
const numbered = (count: number, line: (number: number) => string): string =>
  Array.from({ length: count }, (_, index) => line(index + 1)).join("\n");

/**
 * Each file serves a limit or an edge: CRLF line ends, a folder "src-old" whose name begins like
 * "src", more than 500 paths in one folder, more than 400 lines, and text too wide for one
 * reading. Together they are 6 + 600 = 606 files.
 */
const files: Readonly<Record<string, string>> = {
  "README.md": "Hello\r\n\r\n  HELLO there\r\n",
  "src/main.c": 'puts("hello");\n',
  "src/lib/deep/down/tide.c": "tide\n",
  "src-old/main.c": 'puts("hello");\n',
  "thousand.txt": numbered(1_000, (line) => `line ${line}`),
  "wide.txt": numbered(400, () => "w".repeat(300)),
  ...Object.fromEntries(Array.from({ length: 600 }, (_, index) => [`many/${index}.txt`, "one of many"])),
};

const canvas = newId();
let store: CodebaseStore;
let id: string;
let tools: readonly ModelTool[];

beforeAll(async () => {
  // The archive wraps everything in one folder, and the paths expected below do not contain it.
  const entries = Object.entries(files).map(([name, content]) => ({ name: `top/${name}`, content }));
  // The archive address is told by "zipball". Every other request gets the metadata answer.
  const fetchFiles = async (url: unknown): Promise<Response> =>
    String(url).includes("zipball") ? new Response(oddArchive(entries)) : Response.json({ default_branch: "main" });
  store = new CodebaseStore({ fetch: fetchFiles, interceptedTarget });
  ({ id } = await store.registerOnline("https://github.com/tidewater/ferry"));
  // Before it is attached, a registered codebase gives the canvas neither tools nor instructions.
  expect([await store.toolsForCanvas(canvas), await store.systemContextForCanvas(canvas)]).toEqual([[], ""]);
  await store.attachToCanvas(canvas, [id]);
  tools = await store.toolsForCanvas(canvas);
});

/**
 * The input is spread after the workspace, so a test can name another one. An unknown tool name
 * gives undefined instead of an error.
 */
const call = async (name: string, input: object = {}, abortSignal?: AbortSignal): Promise<unknown> => {
  const tool = tools.find((known) => known.name === `codebase_${name}`);
  return await tool?.execute({ workspace_id: id, ...input }, { cwd: "", ...(abortSignal && { abortSignal }) });
};

test("a model is told of the codebase, and offered three tools that know no other", async () => {
  expect(await store.systemContextForCanvas(canvas)).toContain(`- ferry（workspace_id: ${id}，`);
  expect(tools.map(({ name, parameters }) => [name, parameters.required])).toEqual([
    ["codebase_list_files", ["workspace_id"]],
    ["codebase_search", ["workspace_id", "query"]],
    ["codebase_read_file", ["workspace_id", "path"]],
  ]);
  // Registered in the same store but never attached to the canvas, so its valid identifier must
  // still be refused.
  const other = await store.registerOnline("https://github.com/tidewater/other");
  await expect(call("list_files", { workspace_id: other.id })).rejects.toThrow(codebaseFailures.notConnected[0]);
});

test("lists folders and files, as deep as asked", async () => {
  // The usual depth of 2 below "src" reaches "src/lib/deep" but neither "down" nor the file in it.
  expect(await call("list_files", { path: "./src/" })).toEqual({
    workspace: "ferry",
    path: "src",
    truncated: false,
    entries: ["dir  src/lib", "dir  src/lib/deep", "file src/main.c"],
  });
  // "src-old" precedes "src" because the order is that of whole file paths, and "-" sorts before
  // "/".
  expect(await call("list_files", { depth: 1 })).toMatchObject({
    path: ".",
    entries: ["file README.md", "dir  many", "dir  src-old", "dir  src", "file thousand.txt", "file wide.txt"],
  });
  const many = await call("list_files", { path: "many" });
  expect(many).toMatchObject({ truncated: true, entries: { length: 500 } });
});

test("finds lines, in one case or both, everywhere or in one place", async () => {
  const found = await call("search", { query: " hello " });
  // All 606 files count as scanned, not just the three with a match.
  expect(found).toMatchObject({ query: "hello", truncated: false, scannedFiles: 606 });
  expect(found).toHaveProperty("matches", [
    { path: "README.md", line: 1, text: "Hello" },
    { path: "README.md", line: 3, text: "HELLO there" },
    { path: "src-old/main.c", line: 1, text: 'puts("hello");' },
    { path: "src/main.c", line: 1, text: 'puts("hello");' },
  ]);
  expect(await call("search", { query: "Hello", case_sensitive: true })).toHaveProperty("matches.length", 1);
  // Two files and not three, since "src-old" only shares the beginning of the name.
  expect(await call("search", { query: "hello", path: "src" })).toMatchObject({
    scannedFiles: 2,
    matches: [{ path: "src/main.c" }],
  });
  expect(await call("search", { query: "hello", path: "README.md" })).toHaveProperty("scannedFiles", 1);
  expect(await call("search", { query: "line", max_results: 3 })).toMatchObject({
    matches: { length: 3 },
    truncated: true,
  });
});

test("reads lines with their numbers", async () => {
  // Both ends are included, and the numbers are padded to the width of 100.
  expect(await call("read_file", { path: "thousand.txt", start_line: 98, end_line: 100 })).toEqual({
    workspace: "ferry",
    path: "thousand.txt",
    startLine: 98,
    endLine: 100,
    totalLines: 1_000,
    content: " 98 | line 98\n 99 | line 99\n100 | line 100",
    truncated: false,
  });
  expect(await call("read_file", { path: "thousand.txt" })).toMatchObject({ endLine: 200, truncated: false });
  expect(await call("read_file", { path: "thousand.txt", start_line: 100, end_line: 900 })).toMatchObject({
    startLine: 100,
    endLine: 499,
    truncated: true,
  });
  // Each line takes 306 characters with its number, so 400 of them with their breaks make 122,799.
  // The text is cut, while endLine still tells the line asked for.
  const wide = await call("read_file", { path: "wide.txt", end_line: 400 });
  expect(wide).toMatchObject({ endLine: 400, truncated: true });
  expect(String(Object(wide).content)).toHaveLength(65_536);
});

// "src/../.." climbs above the root, "sr" is only the beginning of a folder's name, and ".env" is
// not among the files.
test.each([
  ["list_files", { path: "src/main.c" }, codebaseFailures.notFolder],
  ["list_files", { path: "nowhere" }, codebaseFailures.pathUnknown],
  ["list_files", { path: "/src" }, codebaseFailures.pathNotRelative],
  ["list_files", { path: "src/../.." }, codebaseFailures.pathOutside],
  ["search", { query: " " }, codebaseFailures.queryMissing],
  ["search", { query: "x".repeat(501) }, codebaseFailures.queryTooLong],
  ["search", { query: "x", path: "sr" }, codebaseFailures.pathUnknown],
  ["read_file", {}, codebaseFailures.pathMissing],
  ["read_file", { path: ".env" }, codebaseFailures.fileUnknown],
] as const)("%s refuses %j", async (name, input, failure) => {
  await expect(call(name, input)).rejects.toThrow(failureText(failure));
});

test("refuses numbers out of bounds, and ends when the answer is stopped", async () => {
  // The smallest end_line is the start line, here 1, so 0 is out of bounds.
  const wrong = failureText(codebaseFailures.argumentInvalid, { name: "end_line" });
  await expect(call("read_file", { path: "thousand.txt", end_line: 0 })).rejects.toThrow(wrong);
  // The signal is aborted before the call, so the search ends without a result.
  await expect(call("search", { query: "x" }, AbortSignal.abort())).rejects.toThrow(codebaseFailures.stopped[0]);
});
