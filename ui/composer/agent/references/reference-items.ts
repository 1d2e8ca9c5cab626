import {
  type AgentEngine,
  type CodexReference,
  codexReferenceKinds,
  referenceLengths,
} from "#engine/remote/commands/envelope.ts";
import { isPlainText } from "#engine/remote/commands/value-checks.ts";
import { type Read, readListOf, readOneOf, readOr, readRecord, readText } from "#engine/shared/read-data.ts";

export type ReferenceKind = CodexReference["kind"];

/** Something on a computer that a message can refer to. */
export interface ReferenceItem extends CodexReference {
  readonly description?: string | undefined;
}

/** What a computer offers. The warnings name what it could not look through. */
export interface ReferenceCatalog {
  readonly items: readonly ReferenceItem[];
  readonly warnings: readonly string[];
}

/** What is longer, no message could take along. */
const readUpTo =
  (length: number): Read<string> =>
  (value) =>
    isPlainText(value, length) && value ? value : undefined;

const catalogReader = (engine: AgentEngine): Read<ReferenceCatalog> => {
  const { name, path } = referenceLengths[engine];
  const readItem = readRecord<ReferenceItem>(
    { kind: readOneOf(codexReferenceKinds), name: readUpTo(name), path: readUpTo(path) },
    { description: readText },
  );
  return readRecord<ReferenceCatalog>(
    { items: readOr(readListOf(readItem), []), warnings: readOr(readListOf(readText), []) },
    {},
  );
};

export const readCodexReferences = catalogReader("codex");
export const readClaudeReferences = catalogReader("claude-code");

/** Every computer has them, as far as the user has installed the extension. */
const builtInBrowsers: readonly ReferenceItem[] = [
  { kind: "browser", name: "Chrome", path: "chrome" },
  { kind: "browser", name: "Edge", path: "msedge" },
];

const mostShown = 160;

interface Filter {
  readonly kinds: readonly ReferenceKind[];
  readonly tab: ReferenceKind | "all";
  readonly query: string;
}

/** What the list shows, by kind and name. */
export const listReferences = (
  items: readonly ReferenceItem[],
  { kinds, tab, query }: Filter,
): readonly ReferenceItem[] => {
  const wanted = query.toLowerCase();
  return [...builtInBrowsers, ...items.filter(({ kind }) => kind !== "browser")]
    .filter(({ kind }) => kinds.includes(kind) && (tab === "all" || kind === tab))
    .filter((item) => isFound(item, wanted))
    .sort((one, other) => kindOrder(one) - kindOrder(other) || one.name.localeCompare(other.name))
    .slice(0, mostShown);
};

/** The computer has looked for the files itself, and may know them by more than their names. */
const isFound = ({ kind, name, description = "" }: ReferenceItem, wanted: string): boolean =>
  isOnDisk(kind) || `${name} ${description}`.toLowerCase().includes(wanted);

const kindOrder = ({ kind }: ReferenceItem): number => codexReferenceKinds.indexOf(kind);

const isOnDisk = (kind: ReferenceKind): boolean => kind === "file" || kind === "directory";

export const referenceName = ({ kind, name }: CodexReference): string =>
  (isOnDisk(kind) && name.split(/[\\/]/).at(-1)) || name;

export const referenceDetail = ({ kind, path, description }: ReferenceItem): string =>
  description || (isOnDisk(kind) ? path.replace(/[\\/]?[^\\/]*$/, "") : "");

export const isSameReference = (one: CodexReference, other: CodexReference): boolean =>
  one.kind === other.kind && one.path === other.path;
