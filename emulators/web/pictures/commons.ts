/*
 * Answers a question for a single title with JSON in the manner of the MediaWiki API. The title is
 * looked up in the sample collection, and a hit is described with its size, its addresses, a
 * scaled form and the metadata asked for. The picture host builds its table from the same widths,
 * so a scaled address given out here leads to a picture there.
 */
import { commonsHost } from "#engine/shared/build-settings.ts";
import { extensionOf, originalAddress, type PictureFile, pictureFiles, scaledAddress } from "./collection.ts";

/** What the collection tells of a file, and where it is. */
export const describeFile = ({ searchParams }: URL): Response => {
  const asked = searchParams.get("titles") ?? "";
  const title = asked.replaceAll("_", " ");
  // Both sides are compared with spaces, so underscores in the question make no difference. A
  // renamed file is found by its old name.
  const file = pictureFiles.find(({ name }) => title === `File:${name.replaceAll("_", " ")}`);
  const page = file
    ? { pageid: file.id, ns: 6, title, imagerepository: "local", imageinfo: [imageInfo(file, searchParams)] }
    : { ns: 6, title, missing: true, imagerepository: "" };
  const normalized = title === asked ? undefined : [{ fromencoded: false, from: asked, to: title }];
  const body = { batchcomplete: true, query: { ...(normalized && { normalized }), pages: [page] } };
  // Without the parameter no page of another origin may read the answer.
  const readers = searchParams.get("origin") === "*" ? "*" : `https://${commonsHost}`;
  return Response.json(body, { headers: { "access-control-allow-origin": readers } });
};

const imageInfo = (file: PictureFile, parameters: URLSearchParams) => {
  const { name, renamedTo = name, width, height, bytes, artist, licence } = file;
  const wanted = parameters.get("iiextmetadatafilter")?.split("|");
  const metadata = { Artist: artist, LicenseShortName: licence, UsageTerms: licence };
  // Without a filter each field is wanted. An empty value is left out either way, so a file
  // without an artist has no Artist entry.
  const known = Object.entries(metadata).filter(([field, value]) => value && (wanted?.includes(field) ?? true));
  return {
    size: bytes,
    width,
    height,
    ...scaledForm(file, Number(parameters.get("iiurlwidth"))),
    url: tracked(originalAddress(file), "original"),
    descriptionurl: `https://${commonsHost}/wiki/File:${encodeURIComponent(renamedTo)}`,
    descriptionshorturl: `https://${commonsHost}/w/index.php?curid=${file.id}`,
    extmetadata: Object.fromEntries(known.map(([field, value]) => [field, { value, source: "commons-desc-page" }])),
    mime: mimeTypes[extensionOf(file)],
  };
};

const mimeTypes: Readonly<Record<string, string>> = {
  jpg: "image/jpeg",
  gif: "image/gif",
  svg: "image/svg+xml",
};

/** The only widths there are. */
export const servedWidths = [20, 40, 60, 120, 250, 330, 500, 960, 1_280, 1_920, 3_840] as const;

/** A file that is no wider than asked is not scaled: its own address comes, with the size that it does not have. */
const scaledForm = (file: PictureFile, asked: number) => {
  // The next width up is taken: 300 gives 330, and 5,000 falls back to 3,840. A missing width
  // reads as 0 and gives 20.
  const thumbwidth = servedWidths.find((width) => width >= asked) ?? 3_840;
  // The photo of 800 by 600, asked for at 900, gets its original address, yet the size 960 by 720.
  const isScaled = extensionOf(file) === "svg" || file.width > thumbwidth;
  return {
    thumburl: isScaled
      ? tracked(scaledAddress(file, thumbwidth), "thumbnail")
      : tracked(originalAddress(file), "thumbnail_unscaled"),
    thumbwidth,
    thumbheight: Math.round((thumbwidth * file.height) / file.width),
  };
};

const tracked = (address: string, content: string): string =>
  `${address}?utm_source=${commonsHost}&utm_campaign=imageinfo&utm_content=${content}`;
