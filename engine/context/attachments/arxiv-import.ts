/*
 * Turns an arXiv number or link into a PDF attachment held in memory. The text is first reduced to
 * a paper id, and the download address is built from that id, so a pasted link is never fetched
 * itself. A response counts only if its final address names the same paper, its body keeps to the
 * size limit and its bytes are those of a PDF. The inner functions throw on the first failure, and
 * `importArxivAttachment` turns that into the error list of its result.
 */
import { attachmentFailures } from "#engine/language/failures/attachment-failures.ts";
import type { WebViewHttp } from "#engine/platform/platform.ts";
import { withTimeout } from "#engine/shared/async.ts";
import { arxivHost } from "#engine/shared/build-settings.ts";
import { createError } from "#engine/shared/failures.ts";
import { newId } from "#engine/shared/identifiers.ts";
import { parseUrl } from "#engine/shared/public-urls.ts";
import { readBodyWithin } from "#engine/shared/response-body.ts";
import { sniffAttachmentType } from "#engine/store/records/attachment-content.ts";
import { memoryFileAttachment } from "./agent-attachments.ts";
import type { AttachmentIntake } from "./attachment-intake.ts";
import { maxAttachmentTotalBytes } from "./attachment-limits.ts";

export interface ArxivReference {
  readonly id: string;
  readonly pdfUrl: string;
  readonly fileName: string;
}

interface ArxivHttp {
  readonly fetch: typeof fetch;
  readonly interceptedTarget: WebViewHttp["interceptedTarget"];
}

/** Fetches a paper by its number or link. Whatever goes wrong is the one error of the result. */
export const importArxivAttachment = async (
  { interceptedTarget }: Pick<WebViewHttp, "interceptedTarget">,
  text: string,
  forAgent = false,
): Promise<AttachmentIntake> => {
  try {
    // Bound because it is later called as `http.fetch(...)`, and a browser's `fetch` throws when
    // `this` is another object.
    const http = { fetch: globalThis.fetch.bind(globalThis), interceptedTarget };
    const { fileName, data } = await downloadArxivPdf(text, http);
    // An agent gets the paper as a plain file. The descriptor is validated on the way, and a
    // failure there ends in the same catch as one of the download.
    if (forAgent) return { files: [memoryFileAttachment(fileName, data)], errors: [] };
    const type = { mediaType: "application/pdf", kind: "pdf" } as const;
    return { files: [{ id: newId(), name: fileName, ...type, size: data.length, source: "memory", data }], errors: [] };
  } catch (error) {
    return { files: [], errors: [error instanceof Error ? error.message : String(error)] };
  }
};

export const downloadArxivPdf = async (
  text: string,
  http: ArxivHttp,
  milliseconds = 20_000,
): Promise<ArxivReference & { readonly data: Uint8Array }> => {
  // Parsed before the timer starts, so bad text fails at once and without a request. The time
  // limit then covers the answer and the reading of its body together.
  const reference = parseArxivReference(text);
  try {
    const data = await withTimeout((signal) => fetchPdf(reference, http, signal), milliseconds);
    return { ...reference, data };
  } catch (error) {
    const isTimeout = error instanceof Error && error.name === "TimeoutError";
    throw isTimeout ? createError(attachmentFailures.arxivTimeout) : error;
  }
};

/** Takes a number, old or new, or the address of a paper's page or PDF. */
export const parseArxivReference = (text: unknown): ArxivReference => {
  if (typeof text !== "string" || !text.trim()) throw createError(attachmentFailures.arxivMissing);
  // Measured before trimming, so surrounding spaces count too.
  if (text.length > 2_048) throw createError(attachmentFailures.arxivLinkTooLong);
  const trimmed = text.trim();
  // Without a scheme the text must be a bare number. Plain `http` links also go to `idFromLink`,
  // which refuses them with the message about links.
  const id = normalizeArxivId(/^https?:\/\//i.test(trimmed) ? idFromLink(trimmed) : trimmed);
  // Either form of id consists of letters, digits, dots, hyphens and at most one slash, so it
  // needs no escaping here. `math.GT/0309136` gives the file name `arxiv-math.GT-0309136.pdf`.
  return { id, pdfUrl: `https://${arxivHost}/pdf/${id}`, fileName: `arxiv-${id.replaceAll("/", "-")}.pdf` };
};

const normalizeArxivId = (text: string): string => {
  const id = text.replace(/^arxiv:\s*/i, "").trim();
  if (/^\d{4}\.\d{4,5}(?:v[1-9]\d*)?$/i.test(id)) return id.toLowerCase();
  // Old numbers keep their case, as in `math.GT`, which is why `isSameArxivPaper` compares in
  // lower case.
  if (/^[a-z][a-z\d.-]*\/\d{7}(?:v[1-9]\d*)?$/i.test(id)) return id;
  throw createError(attachmentFailures.arxivIdInvalid);
};

const idFromLink = (link: string): string => {
  const url = parseUrl(link);
  if (!url) throw createError(attachmentFailures.arxivLinkInvalid);
  // The whole host name is compared, since a test of its beginning would let
  // `arxiv.org.example.net` pass.
  const isArxiv = [arxivHost, `www.${arxivHost}`].includes(url.hostname);
  if (url.protocol !== "https:" || !isArxiv || url.username || url.password || url.port || url.search || url.hash) {
    throw createError(attachmentFailures.arxivOtherSite, { site: arxivHost });
  }
  // The lazy group leaves a closing slash out of the id. A path such as `/list/cs` does not match,
  // and the empty array then leaves `id` undefined.
  const [, id] = /^\/(?:abs|pdf)\/(.+?)\/?$/i.exec(decodePath(url.pathname)) ?? [];
  if (!id) throw createError(attachmentFailures.arxivOtherPage);
  return id.replace(/\.pdf$/i, "");
};

const decodePath = (path: string): string => {
  try {
    return decodeURIComponent(path);
  } catch {
    throw createError(attachmentFailures.arxivPathInvalid);
  }
};

const fetchPdf = async (reference: ArxivReference, http: ArxivHttp, signal: AbortSignal): Promise<Uint8Array> => {
  const response = await http.fetch(reference.pdfUrl, { headers: { Accept: "application/pdf" }, signal });
  try {
    if (!response.ok) throw createError(attachmentFailures.arxivRefused, response);
    // Checked before the body is read, so a wrong paper costs no download. The version is part of
    // the id: a request for `2401.01234` that ends at `2401.01234v2` is refused.
    if (!isSameArxivPaper(finalAddress(response, http), reference)) {
      throw createError(attachmentFailures.arxivRedirected);
    }
    const bytes = await readBodyWithin(response, maxAttachmentTotalBytes);
    if (!bytes) throw createError(attachmentFailures.arxivTooLarge);
    // Decided by the bytes, because an error page can arrive with status 200.
    if (sniffAttachmentType(bytes)?.kind !== "pdf") throw createError(attachmentFailures.arxivNoPdf);
    return bytes;
  } catch (error) {
    // Whatever is still on its way is no longer wanted.
    response.body?.cancel().catch(() => undefined);
    throw error;
  }
};

/** On a phone the response names the bridge, which carried the request, and the paper's address stands inside. */
const finalAddress = ({ url: address }: Response, { interceptedTarget }: ArxivHttp): string => {
  const url = parseUrl(address);
  // An address that does not parse, or that has no target inside, is used as it came.
  return (url && interceptedTarget(url)) ?? address;
};

/** A response without an address came from the one that was asked. */
const isSameArxivPaper = (address: string, { id }: ArxivReference): boolean => {
  if (!address) return true;
  try {
    return parseArxivReference(address).id.toLowerCase() === id.toLowerCase();
  } catch {
    // An address that names no paper counts as a different one, so the caller reports a redirect
    // and not a bad link.
    return false;
  }
};
