/*
 * Turns a flat set of object paths into one level of a folder tree, then sorts it and cuts out a
 * page. `readListRequest` brings an untyped request body into range first, and `folderListing`
 * relies on that: it slices paths by the folder's length without checking that they begin with it.
 */
import type { StoredObject } from "./object-store.ts";

export interface ListRequest {
  /** "" or a path that ends with "/". */
  readonly folder: string;
  /** The beginning of the names wanted. */
  readonly search: string;
  readonly limit: number;
  readonly offset: number;
  readonly column: "name" | "created_at" | "updated_at";
  readonly descending: boolean;
}

type FolderEntry =
  | Pick<StoredObject, "id" | "name" | "metadata" | "created_at" | "updated_at">
  | { readonly name: string; readonly id: null; readonly metadata: null; created_at: null; updated_at: null };

/** One entry for each object in the folder, and one without an id for each folder in it. */
export const folderListing = (objects: readonly StoredObject[], wanted: ListRequest): readonly FolderEntry[] => {
  // The slash in a folder's key keeps it apart from a file of the same name, and many objects
  // below one folder collapse into one entry.
  const entries = new Map<string, FolderEntry>();
  for (const { id, name: path, metadata, created_at, updated_at } of objects) {
    // For folder "u1/" the path "u1/transfers/c" leaves "transfers/c": the name is "transfers",
    // and `deeper` holds "c", so it counts as a folder.
    const [name = "", ...deeper] = path.slice(wanted.folder.length).split("/");
    if (deeper.length === 0) entries.set(name, { name, id, metadata, created_at, updated_at });
    else entries.set(`${name}/`, { ...folderFields, name });
  }
  const { column, descending, offset, limit } = wanted;
  // ISO texts in UTC sort in order of time. Folders have no dates and get "", so they come first
  // ascending and last descending.
  const sortKey = (entry: FolderEntry): string =>
    column === "name" ? entry.name : (entry[column]?.toISOString() ?? "");
  const sorted = [...entries.values()].sort((a, b) => (sortKey(a) < sortKey(b) ? -1 : 1));
  return (descending ? sorted.reverse() : sorted).slice(offset, offset + limit);
};

const folderFields = { id: null, metadata: null, created_at: null, updated_at: null };

export const readListRequest = (body: Readonly<Record<string, unknown>>): ListRequest => {
  // "/u1/" becomes "u1" and then "u1/", while "/" becomes "" and stays so, which means the top of
  // the bucket.
  const path = text(body.prefix).replace(/^\/+|\/+$/g, "");
  const sortBy = (body.sortBy ?? {}) as { readonly column?: unknown; readonly order?: unknown };
  return {
    folder: path && `${path}/`,
    search: text(body.search),
    limit: Math.min(count(body.limit, 100), 1_000),
    offset: count(body.offset, 0),
    column: sortBy.column === "created_at" || sortBy.column === "updated_at" ? sortBy.column : "name",
    descending: sortBy.order === "desc",
  };
};

const text = (value: unknown): string => (typeof value === "string" ? value : "");

/**
 * A limit of -1 or "5" falls back to 100, and 5000 is then cut to 1000; 0 is kept and gives an
 * empty page.
 */
const count = (value: unknown, otherwise: number): number =>
  Number.isInteger(value) && Number(value) >= 0 ? Number(value) : otherwise;
