/*
 * Plays four hosts at once. The search and the description of a file each answer on one path of
 * their own host, and what remains is taken as a request for a file. Files are found by address in
 * a table that is made from the collection at load, and their pictures are drawn anew for each
 * request.
 */
import type { EmulatedHost } from "#emulators/network/emulated-host.ts";
import {
  commonsHost,
  openverseApiHost,
  wikimediaThumbHost,
  wikimediaUploadHost,
} from "#engine/shared/build-settings.ts";
import { originalAddress, pictureFiles, scaledAddress } from "./collection.ts";
import { describeFile, servedWidths } from "./commons.ts";
import { drawPicture } from "./draw-picture.ts";
import { searchCatalogue } from "./openverse.ts";

/** A catalogue of free pictures, the collection that it leads to, and the two hosts of its files. For tests alone. */
export const createPictureHost = (): EmulatedHost => ({
  name: "pictures",
  origins: [openverseApiHost, commonsHost, wikimediaUploadHost, wikimediaThumbHost].map((host) => `https://${host}`),
  handle: async (request) => {
    const url = new URL(request.url);
    if (url.host === openverseApiHost && url.pathname === "/v1/images/") return searchCatalogue(url);
    if (url.host === commonsHost && url.pathname === "/w/api.php") return describeFile(url);
    // Whole files are for pages that say where they are.
    if (url.host === wikimediaUploadHost && !request.headers.has("referer")) return new Response(null, { status: 429 });
    // The query is left out, so an address with its utm parameters finds the same entry as the
    // bare one.
    return sendFile(url.origin + url.pathname);
  },
});

const sendFile = (address: string): Response => {
  const size = sizes.get(address);
  if (!size) return new Response("Not found", { status: 404 });
  return new Response(drawPicture(size.width, size.height), {
    headers: { "content-type": "image/png", "access-control-allow-origin": "*" },
  });
};

/**
 * A renamed file is listed under its new name, which is why its old address gives 404. Heights are
 * rounded: 4,000 by 2,667 at a width of 330 becomes 330 by 220.
 */
const sizes = new Map<string, { readonly width: number; readonly height: number }>(
  pictureFiles.flatMap((file) => [
    [originalAddress(file), file],
    ...servedWidths.map((width) => {
      const height = Math.round((width * file.height) / file.width);
      return [scaledAddress(file, width), { width, height }] as const;
    }),
  ]),
);
