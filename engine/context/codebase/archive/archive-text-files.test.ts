/*
 * Runs the whole extraction on archives built in memory, from the reading of the directory to the
 * sorted list of files. One archive is packed by Git and shows the normal case; the others come
 * from a builder that can also make wrong sizes, links and encryption. The tests separate what is
 * silently left out, such as a picture or a key, from what makes the whole archive fail with a
 * message of its own.
 */
import { beforeEach, expect, test, vi } from "vitest";
import { archiveByGit } from "#emulators/web/repositories/git-archive.ts";
import { sampleRepository } from "#emulators/web/repositories/sample-repository.ts";
import { codebaseFailures } from "#engine/language/failures/codebase-failures.ts";
import { mebibyte } from "#engine/shared/bytes.ts";
import { failureText } from "#engine/shared/failures.ts";
import { type ArchiveEntry, oddArchive } from "../testing/odd-archive.ts";
import { extractTextFiles } from "./archive-text-files.ts";

// Damaged archives and entries are logged before they are refused, which would clutter the output
// here.
beforeEach(() => {
  vi.spyOn(console, "warn").mockImplementation(() => undefined);
});

const pathsIn = async (entries: readonly ArchiveEntry[]): Promise<readonly string[]> =>
  (await extractTextFiles(oddArchive(entries))).map(({ path }) => path);

// The paths have lost the folder that Git was told to wrap them in. Capitals sort before small
// letters, so README.md leads. A final line break counts as the start of one more line: the
// Chinese file has 5 × 3 + 1 = 16 bytes and 2 lines.
test("reads the text of a repository that Git has packed, and leaves out keys, links, pictures and what tools load", async () => {
  const files = await extractTextFiles(await archiveByGit(sampleRepository, "tidewater-ferry-times-5f0c2d7"));
  expect(files.map(({ path, size, lineCount }) => [path, size, lineCount])).toEqual([
    ["README.md", 58, 4],
    ["bin/ferry", 37, 3],
    ["src/timetable.ts", 199, 6],
    ["src/渡轮.txt", 16, 2],
  ]);
  expect(files.at(-1)?.content).toBe("下一班渡轮\n");
});

// The random digits in over.txt hardly compress, so it stays below the 300-fold limit and is
// skipped for its size instead of failing the archive as a bomb. The UTF-16 file falls out by its
// zero bytes, the Latin one by a byte that is invalid in UTF-8. ".envrc" stays, because the
// pattern for ".env" wants a dot or the end after it.
test("takes UTF-8 files of up to 1 MiB, by their paths below the one top folder", async () => {
  const text = (size: number) => "x".repeat(size);
  const files: readonly ArchiveEntry[] = [
    { name: "top/" },
    { name: "top/marked.txt", content: "\ufeffsea" },
    { name: "top/utf-16.txt", content: Buffer.from("sea", "utf16le") },
    { name: "top/latin.txt", content: Buffer.from("d\xfcne", "latin1") },
    { name: "top/full.txt", content: text(mebibyte) },
    {
      name: "top/over.txt",
      content: text(mebibyte + 1) + Buffer.from(crypto.getRandomValues(new Uint8Array(9_000))).toString("hex"),
    },
    { name: "top/empty.txt", content: "" },
    { name: "top/link", content: "marked.txt", unixMode: 0o120777 },
    { name: "top/Secrets/plan.md" },
    { name: "top/.envrc" },
  ];
  expect(await pathsIn(files)).toEqual([".envrc", "full.txt", "marked.txt"]);
  const [marked] = (await extractTextFiles(oddArchive(files))).filter(({ path }) => path === "marked.txt");
  // The byte order mark is gone from the content, but its three bytes still count in the size.
  expect(marked).toEqual({ path: "marked.txt", content: "sea", size: 6, lineCount: 1 });
  // Without one folder around all files, the paths stay as they are.
  expect(await pathsIn([{ name: "one/a" }, { name: "two/a" }])).toEqual(["one/a", "two/a"]);
});

const many = (count: number, entry: (index: number) => ArchiveEntry): readonly ArchiveEntry[] =>
  Array.from({ length: count }, (_, index) => entry(index));

/**
 * An understated size passes the checks of the directory and is only caught while unpacking; the
 * message then names the file. The numbers sit just past the limits: 20,001 entries, and 33 files
 * of 16 × 65,536 bytes, 1 MiB each, where 32 MiB of text is allowed.
 */
const unsafeArchives: readonly (readonly [name: string, entries: readonly ArchiveEntry[], failure: string])[] = [
  ["a path that leads out", [{ name: "../x" }], failureText(codebaseFailures.pathLeadsOut)],
  ["an absolute path", [{ name: "/etc/x" }], failureText(codebaseFailures.pathUnsafe)],
  ["a path of Windows", [{ name: "a\\..\\x" }], failureText(codebaseFailures.pathUnsafe)],
  ["names that differ in case alone", [{ name: "A.txt" }, { name: "a.txt" }], failureText(codebaseFailures.pathTwice)],
  ["the same name twice", [{ name: "a.txt" }, { name: "a.txt" }], failureText(codebaseFailures.pathTwice)],
  ["encryption", [{ name: "a.txt", encrypted: true }], failureText(codebaseFailures.archiveDamaged)],
  ["a bomb", [{ name: "a", content: new Uint8Array(2 * mebibyte) }], failureText(codebaseFailures.expandsTooFar)],
  [
    "a file larger than it claims",
    [{ name: "a.txt", content: "x".repeat(mebibyte), claimedSize: 10 }],
    failureText(codebaseFailures.entryDamaged, { path: "a.txt" }),
  ],
  [
    "a file smaller than it claims",
    [{ name: "a.txt", content: "x", claimedSize: 10 }],
    failureText(codebaseFailures.entryDamaged, { path: "a.txt" }),
  ],
  ["nothing to read", [{ name: "a.png", content: "\0" }], failureText(codebaseFailures.noText)],
  ["too many entries", many(20_001, (index) => ({ name: `${index}` })), failureText(codebaseFailures.tooManyEntries)],
  [
    "too much text",
    many(33, (index) => ({ name: `${index}`, content: "0123456789abcdef".repeat(65_536).replaceAll("\0", "") })),
    failureText(codebaseFailures.tooMuchText),
  ],
];

test.each(unsafeArchives)("refuses an archive with %s", async (_, entries, failure) => {
  await expect(extractTextFiles(oddArchive(entries))).rejects.toThrow(failure);
});

// A ZIP archive ends with a record of at least 22 bytes that leads to its directory, so a cut of
// 30 removes it.
test("refuses what is cut off", async () => {
  const whole = oddArchive([{ name: "a.txt" }]);
  await expect(extractTextFiles(whole.slice(0, -30))).rejects.toThrow(failureText(codebaseFailures.archiveDamaged));
});
