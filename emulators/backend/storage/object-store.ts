/*
 * Joins two stores that share no transaction: rows in the database and bytes in files, linked by
 * the row's `version`. The order of steps keeps a row from pointing at missing bytes: bytes are
 * written before their row, and removed only after the row has changed or gone. Queries run
 * through `database.as` for the caller, so the database decides which rows he sees, and a hidden
 * row gives the same "not found" as a missing one.
 */
import type { Caller, Database, Sql } from "../backend-types.ts";
import type { ObjectFiles } from "./object-files.ts";
import { notFound } from "./storage-errors.ts";
import type { UploadedObject } from "./upload-body.ts";

/** Where an object lies: its bucket, and its name within. */
export interface ObjectPlace {
  readonly bucket: string;
  readonly name: string;
}

export interface StoredObject {
  readonly id: string;
  readonly name: string;
  readonly version: string;
  readonly metadata: ObjectMetadata;
  readonly created_at: Date;
  readonly updated_at: Date;
}

interface ObjectMetadata {
  readonly size: number;
  readonly mimetype: string;
  readonly cacheControl: string;
  readonly eTag: string;
}

/** Objects as their owner's database rows allow: what a caller may not see does not exist for him. */
export interface ObjectStore {
  save(caller: Caller, place: ObjectPlace, upload: UploadedObject, replace: boolean): Promise<{ readonly id: string }>;
  /** Whoever holds a signed address reads as nobody in particular. */
  read(
    caller: Caller | "anyone",
    place: ObjectPlace,
  ): Promise<{ object: StoredObject; bytes: Uint8Array<ArrayBuffer> }>;
  find(caller: Caller, place: ObjectPlace): Promise<StoredObject>;
  /** All objects whose names begin so, by name. */
  list(caller: Caller, start: ObjectPlace): Promise<readonly StoredObject[]>;
  remove(caller: Caller, bucket: string, names: readonly string[]): Promise<readonly StoredObject[]>;
}

export const createObjectStore = (database: Database, files: ObjectFiles): ObjectStore => {
  const visible = async (sql: Sql, { bucket, name }: ObjectPlace): Promise<StoredObject | undefined> => {
    const { rows } = await sql.query<StoredObject>(
      `select ${columns} from storage.objects where bucket_id = $1 and name = $2`,
      [bucket, name],
    );
    return rows[0];
  };

  return {
    save: async (caller, place, upload, replace) => {
      // The file must exist before the row that names it becomes visible to readers.
      const version = await files.write(upload.bytes);
      const work = async (sql: Sql) => {
        // Read before the upsert, because afterwards the row holds the new version and the old
        // file could no longer be found.
        const previous = await visible(sql, place);
        const { rows } = await sql.query<{ id: string }>(replace ? upsert : insert, [
          place.bucket,
          place.name,
          caller.role === "authenticated" ? caller.userId : null,
          version,
          JSON.stringify(metadataOf(upload, version)),
        ]);
        return { id: rows[0]?.id ?? "", previous };
      };
      // If the row is refused, for example as a duplicate, the new bytes belong to nothing and are
      // removed; the error still reaches the caller.
      const { id, previous } = await database.as(caller, work).catch(async (error: unknown) => {
        await files.remove(version);
        throw error;
      });
      // Waits until the database work has succeeded: removed earlier, the old bytes would be lost
      // if that work failed. A plain insert over an existing row has already thrown above.
      if (previous) await files.remove(previous.version);
      return { id };
    },

    read: (caller, place) => {
      // Within the transaction, so that no upload replaces the bytes between the row and the file.
      const work = async (sql: Sql) => {
        const object = await visible(sql, place);
        if (!object) throw notFound();
        return { object, bytes: await files.read(object.version) };
      };
      // "anyone" skips the caller's own row rules, so whoever passes it must have checked the
      // right to read beforehand.
      return caller === "anyone" ? database.asService(work) : database.as(caller, work);
    },

    find: async (caller, place) => {
      const object = await database.as(caller, (sql) => visible(sql, place));
      if (!object) throw notFound();
      return object;
    },

    // `starts_with` takes the text literally. With `like`, the "_" in "b_1.txt" would also match
    // "bx1.txt".
    list: async (caller, { bucket, name }) => {
      const { rows } = await database.as(caller, (sql) =>
        sql.query<StoredObject>(
          `select ${columns} from storage.objects where bucket_id = $1 and starts_with(name, $2) order by name`,
          [bucket, name],
        ),
      );
      return rows;
    },

    // Names without a row that the caller may delete are left out of the result without an error.
    // Files go only for the rows returned.
    remove: async (caller, bucket, names) => {
      const { rows } = await database.as(caller, (sql) =>
        sql.query<StoredObject>(
          `delete from storage.objects where bucket_id = $1 and name = any($2) returning ${columns}`,
          [bucket, names],
        ),
      );
      for (const { version } of rows) await files.remove(version);
      return rows;
    },
  };
};

const columns = "id, name, version, metadata, created_at, updated_at";
const insert = `insert into storage.objects (bucket_id, name, owner_id, version, metadata)
  values ($1, $2, $3, $4, $5) returning id`;
/**
 * Built from `insert`, so both take the same five parameters. On a conflict the row keeps its id,
 * owner and creation time.
 */
const upsert = insert.replace(
  "returning",
  `on conflict (bucket_id, name) do update
  set version = excluded.version, metadata = excluded.metadata, updated_at = now() returning`,
);

/**
 * The version serves as the entity tag, in the quotes that HTTP asks for, so each replacement
 * changes the tag.
 */
const metadataOf = ({ bytes, mediaType, cacheControl }: UploadedObject, version: string): ObjectMetadata => ({
  size: bytes.length,
  mimetype: mediaType,
  cacheControl,
  eTag: `"${version}"`,
});
