/*
 * Maps each request to a method and an action, and from there to one call of the object store.
 * Signed reads are settled first, by their token alone; everything after them needs a caller.
 * Failures are thrown from any depth and become responses in the outermost handler, which passes
 * on errors that it doesn't recognise.
 */
import type { TokenSigner } from "../auth/signed-tokens.ts";
import type { Caller, RequestHandler } from "../backend-types.ts";
import { folderListing, readListRequest } from "./folder-listing.ts";
import type { ObjectPlace, ObjectStore } from "./object-store.ts";
import { notFound, StorageFailure, storageErrorResponse } from "./storage-errors.ts";
import { readUpload } from "./upload-body.ts";

/** Handles requests below "/storage/v1": objects by path, lists, removal, and addresses that anyone may read for a while. */
export const createStorageService = (store: ObjectStore, signer: TokenSigner): RequestHandler => {
  const send = async (caller: Caller | "anyone", place: ObjectPlace): Promise<Response> => {
    const { object, bytes } = await store.read(caller, place);
    const { mimetype, cacheControl, eTag } = object.metadata;
    return new Response(bytes, {
      headers: {
        "content-type": mimetype,
        "content-length": String(bytes.length),
        "cache-control": cacheControl,
        etag: eTag,
        "last-modified": object.updated_at.toUTCString(),
      },
    });
  };

  const respond: RequestHandler = async (request, path, caller) => {
    const { pathname, searchParams } = new URL(path, "http://storage");
    // "/object/sign/attachments/u1/a.txt" gives the action "sign" and the rest
    // "attachments/u1/a.txt"; "/object/attachments/u1/a.txt" has no action and counts as "object".
    const [, action, rest = ""] = /^\/object(?:\/(authenticated|list|sign))?\/(.+)$/.exec(pathname) ?? [];
    const place = readPlace(rest);
    // The listener leaves the bytes out where only the head is asked for.
    const method = request.method === "HEAD" ? "GET" : request.method;
    const asked = `${method} ${action ?? "object"}`;
    if (asked === "GET sign") {
      // The token carries the place it was signed for, so it opens no other, and the read may then
      // go past the caller's row rules.
      if (signer.verify(searchParams.get("token") ?? "")?.url === urlOf(place)) return await send("anyone", place);
      throw new StorageFailure("400", "InvalidJWT", "The signed address is wrong or expired");
    }
    if (!caller) return Response.json(unauthorized, { status: 401 });
    switch (asked) {
      case "GET object":
      case "GET authenticated":
        return await send(caller, place);
      case "POST object":
      case "PUT object": {
        const replace = method === "PUT" || request.headers.get("x-upsert") === "true";
        // Arguments are evaluated from left to right, so a bad name is refused before the body is
        // read.
        const { id } = await store.save(caller, checkedName(place), await readUpload(request), replace);
        return Response.json({ Key: urlOf(place), Id: id });
      }
      case "POST sign": {
        const { expiresIn } = await readJson(request);
        if (!Number.isInteger(expiresIn) || Number(expiresIn) < 1) throw invalid("expiresIn must be whole seconds");
        // Must come before signing: it throws unless the caller can see the object, and the signed
        // read later checks no caller.
        await store.find(caller, place);
        const token = signer.sign({ url: urlOf(place) }, Number(expiresIn));
        return Response.json({ signedURL: `/object/sign/${urlOf(place)}?token=${token}` });
      }
      case "POST list": {
        const wanted = readListRequest(await readJson(request));
        // Folder "u1/" and search "b_1" make the start "u1/b_1", so a search matches only the
        // beginning of a name.
        const start = wanted.folder + wanted.search;
        // The limit applies to entries, not rows, because many objects may fold into one folder;
        // hence the store returns all matches first.
        return Response.json(folderListing(await store.list(caller, { bucket: place.bucket, name: start }), wanted));
      }
      case "DELETE object": {
        const { prefixes } = await readJson(request);
        if (!Array.isArray(prefixes)) throw invalid("prefixes must be a list");
        return Response.json(await store.remove(caller, place.bucket, prefixes.map(String)));
      }
      default:
        throw notFound();
    }
  };

  return async (request, path, caller) => {
    try {
      // Without `await` here, a rejected promise would leave the `try` block and miss the `catch`.
      return await respond(request, path, caller);
    } catch (error) {
      return storageErrorResponse(error);
    }
  };
};

const unauthorized = { statusCode: "401", error: "Unauthorized", message: "A valid access token is needed" };

const invalid = (message: string): StorageFailure => new StorageFailure("400", "invalid_request", message);

const readPlace = (path: string): ObjectPlace => {
  try {
    // "attachments/u1/a.txt" becomes the bucket "attachments" and the name "u1/a.txt". Decoding
    // comes first, so "%2F" separates like a plain slash.
    const [bucket = "", ...name] = decodeURIComponent(path).split("/");
    return { bucket, name: name.join("/") };
  } catch {
    throw invalid("The path is not well encoded");
  }
};

const urlOf = ({ bucket, name }: ObjectPlace): string => `${bucket}/${name}`;

/**
 * Applies to uploads only. Letters must be ASCII, since `\w` knows no others, and an empty name is
 * refused.
 */
const checkedName = (place: ObjectPlace): ObjectPlace => {
  if (/^[\w/!\-.*'() &$@=;:+,?]{1,1024}$/.test(place.name)) return place;
  throw new StorageFailure("400", "InvalidKey", `Invalid key: ${place.name}`);
};

/**
 * A body that doesn't parse becomes null and gets the same error as a bare number or text.
 */
const readJson = async (request: Request): Promise<Readonly<Record<string, unknown>>> => {
  const body: unknown = await request.json().catch(() => null);
  if (typeof body === "object" && body !== null) return body as Readonly<Record<string, unknown>>;
  throw invalid("The body must be a JSON object");
};
