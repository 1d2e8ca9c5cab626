/*
 * Searches the sample collection in the manner of the Openverse API and answers with a single page
 * of JSON. Page size and source are checked first; then the files are narrowed by maturity, words,
 * extension and category, and what is left is turned into results. The question is split into
 * words by the same function as titles and descriptions, so both sides compare alike.
 */
import { commonsHost } from "#engine/shared/build-settings.ts";
import { extensionOf, originalAddress, type PictureFile, pictureFiles } from "./collection.ts";

/** The catalogue's search. Its results have no description, though it looks there too, and a page that goes by its number. */
export const searchCatalogue = ({ searchParams }: URL): Response => {
  if (Number(searchParams.get("page_size") ?? 20) > 20) return refuse(401, "page_size must be between 1 & 20");
  const sources = searchParams.get("source")?.split(",") ?? ["wikimedia"];
  if (!sources.includes("wikimedia")) return refuse(400, "Invalid source");
  // Whatever the text says, it asks for these.
  const withMature = searchParams.has("mature") && searchParams.get("mature") !== "";
  const words = wordsOf((searchParams.get("q") ?? "").slice(0, 200));
  // A filter that is absent lets every file through. A missing value is compared as an empty
  // string, so a category of "illustration" keeps the drawing alone.
  const isWanted = (name: string, value: string | null): boolean =>
    !searchParams.has(name) || (searchParams.get(name)?.split(",") ?? []).includes(value ?? "");
  // Each word has to occur in the title or the description. A search without words leaves the
  // choice to the other filters.
  const results = pictureFiles
    .filter((file) => (withMature || !file.isMature) && words.every((word) => fieldsWith(word, file).length > 0))
    .filter((file) => isWanted("extension", extensionOf(file)) && isWanted("category", categoryOf(file)))
    .map((file) => describe(file, words));
  return respond(200, {
    result_count: results.length,
    page_count: results.length > 0 ? 1 : 0,
    page_size: 20,
    page: 1,
    results,
  });
};

const wordsOf = (text: string): readonly string[] => text.toLowerCase().match(/[\p{L}\p{N}]+/gu) ?? [];

/**
 * Whole words count, not parts: "kingfisher" finds the title "Kingfisher diving", "kingfish" does
 * not.
 */
const fieldsWith = (word: string, { title, description }: PictureFile): readonly string[] =>
  Object.entries({ title, description }).flatMap(([name, text]) => (wordsOf(text).includes(word) ? name : []));

/** Only drawings have one. */
const categoryOf = (file: PictureFile): string | null => (extensionOf(file) === "svg" ? "illustration" : null);

/**
 * The address is made from the old name even when the file was renamed, so that of
 * "Kingfisher_old_name.jpg" ends in a 404 at the picture host. A field that several words match is
 * named once.
 */
const describe = (file: PictureFile, words: readonly string[]) => ({
  id: `00000000-0000-4000-8000-${String(file.id).padStart(12, "0")}`,
  title: file.title,
  foreign_landing_url: `https://${commonsHost}/w/index.php?curid=${file.id}`,
  url: originalAddress({ ...file, renamedTo: file.name }),
  license: file.openLicence[0],
  license_version: file.openLicence[1],
  provider: "wikimedia",
  source: "wikimedia",
  category: categoryOf(file),
  filesize: file.bytes,
  filetype: extensionOf(file),
  tags: [],
  fields_matched: [...new Set(words.flatMap((word) => fieldsWith(word, file)))],
  mature: file.isMature === true,
  height: file.height,
  width: file.width,
  unstable__sensitivity: file.isMature ? ["user_reported_sensitive"] : [],
});

const refuse = (status: number, detail: string): Response => respond(status, { detail });

/** Any page may ask, but reads none of the headers that tell of limits. */
const respond = (status: number, body: object): Response =>
  Response.json(body, {
    status,
    headers: {
      "access-control-allow-origin": "*",
      "x-ratelimit-limit-anon_burst": "20/min",
      "x-ratelimit-available-anon_burst": "19",
    },
  });
