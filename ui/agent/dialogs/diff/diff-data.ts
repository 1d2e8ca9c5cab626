import { readFlag, readListOf, readNumber, readOr, readRecord, readText } from "#engine/shared/read-data.ts";

/** The working tree of a folder on a computer, compared with the latest Git commit. */
export interface DiffData {
  /** May exceed the number of files that were sent. */
  readonly totalFiles: number;
  readonly files: readonly DiffFile[];
}

export interface DiffFile {
  readonly path: string;
  /** The path that it was renamed or copied from. */
  readonly oldPath?: string | undefined;
  /** Git's letter, or "?" for a file that Git does not know yet. */
  readonly status: string;
  readonly additions: number;
  readonly deletions: number;
  readonly binary?: boolean | undefined;
  /** Too large to be sent whole. */
  readonly truncated?: boolean | undefined;
  /** Why the computer could not read it. */
  readonly error?: string | undefined;
  readonly hunks: readonly DiffHunk[];
}

export interface DiffHunk {
  readonly oldStart: number;
  readonly newStart: number;
  /** What the lines belong to, such as a function. */
  readonly heading?: string | undefined;
  readonly lines: readonly DiffLine[];
}

export interface DiffLine {
  /** "add", "delete", "note", or anything else for a line that stays. */
  readonly kind: string;
  readonly oldLine?: number | undefined;
  readonly newLine?: number | undefined;
  readonly text: string;
}

const readLine = readRecord<DiffLine>(
  { kind: readOr(readText, ""), text: readOr(readText, "") },
  { oldLine: readNumber, newLine: readNumber },
);

const readHunk = readRecord<DiffHunk>(
  { oldStart: readOr(readNumber, 0), newStart: readOr(readNumber, 0), lines: readOr(readListOf(readLine), []) },
  { heading: readText },
);

const readFile = readRecord<DiffFile>(
  {
    path: readText,
    status: readOr(readText, ""),
    additions: readOr(readNumber, 0),
    deletions: readOr(readNumber, 0),
    hunks: readOr(readListOf(readHunk), []),
  },
  { oldPath: readText, binary: readFlag, truncated: readFlag, error: readText },
);

export const readDiff = readRecord<DiffData>(
  { totalFiles: readOr(readNumber, 0), files: readOr(readListOf(readFile), []) },
  {},
);
