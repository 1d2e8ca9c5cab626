import { codebaseFailures } from "#engine/language/failures/codebase-failures.ts";
import type { WebViewHttp } from "#engine/platform/platform.ts";
import { withTimeout } from "#engine/shared/async.ts";
import { mebibyte } from "#engine/shared/bytes.ts";
import { prefixedError } from "#engine/shared/errors.ts";
import { createError, type Failure, failureText } from "#engine/shared/failures.ts";
import { parseUrl } from "#engine/shared/public-urls.ts";
import { readBodyWithin } from "#engine/shared/response-body.ts";
import {
  hostHttpError,
  type RepositoryMetadata,
  type RepositorySource,
  readRepositoryMetadata,
} from "./repository-source.ts";

export interface RepositoryHttp {
  readonly fetch: typeof fetch;
  readonly interceptedTarget: WebViewHttp["interceptedTarget"];
}

const metadataMs = 15_000;
const archiveMs = 60_000;
const maxMetadataBytes = mebibyte;
const maxArchiveBytes = 24 * mebibyte;

export const fetchMetadata = (source: RepositorySource, http: RepositoryHttp): Promise<RepositoryMetadata> =>
  fetchWithDeadline(
    { url: source.metadataUrl, milliseconds: metadataMs, failure: codebaseFailures.unreachable },
    http,
    async (response) => {
      checkResponse(response, source, http);
      return readRepositoryMetadata(source, parseAnswer(await readBodyWithin(response, maxMetadataBytes)));
    },
  );

const parseAnswer = (bytes: Uint8Array | null): unknown => {
  try {
    if (bytes) return JSON.parse(new TextDecoder().decode(bytes));
  } catch {
    // A page for people, most likely.
  }
  throw createError(codebaseFailures.answerInvalid);
};

/** The zip of a branch. */
export const fetchArchive = async (
  source: RepositorySource,
  branch: string,
  http: RepositoryHttp,
): Promise<Uint8Array<ArrayBuffer>> => {
  const failure = codebaseFailures.notDownloaded;
  const request = { url: source.archiveUrl(branch), mode: source.archiveMode, milliseconds: archiveMs, failure };
  const response = await fetchWithDeadline(request, http, async (received) => {
    checkResponse(received, source, http);
    return received;
  });
  return await downloadArchive(response).catch((error: unknown) => {
    throw describeNetworkError(error, failure);
  });
};

interface TimedRequest {
  readonly url: string;
  readonly mode?: RequestMode | undefined;
  readonly milliseconds: number;
  /** What could not be done, when there is no response. */
  readonly failure: Failure;
}

/** The time includes what `read` does with the response. */
const fetchWithDeadline = async <Result>(
  { url, mode, milliseconds, failure }: TimedRequest,
  http: RepositoryHttp,
  read: (response: Response) => Promise<Result>,
): Promise<Result> => {
  const load = async (signal: AbortSignal): Promise<Result> => {
    let response: Response | undefined;
    try {
      response = await http.fetch(url, {
        headers: { Accept: "application/json, application/zip, application/octet-stream" },
        credentials: "omit",
        signal,
        ...(mode && { mode }),
      });
      return await read(response);
    } catch (error) {
      // Whatever is still on its way is no longer wanted.
      response?.body?.cancel().catch(() => undefined);
      throw describeNetworkError(error, failure);
    }
  };
  const timeout = prefixedError(createError(codebaseFailures.timeout), failureText(failure));
  return await withTimeout(load, milliseconds, timeout);
};

/** Of a connection that fails, before or in the middle, the browser tells little, and in its own words. */
const describeNetworkError = (error: unknown, failure: Failure): unknown =>
  error instanceof TypeError ? new Error(prefixedError(error, failureText(failure))) : error;

/** Before anything of the response is used, it must have come from the service. */
const checkResponse = (response: Response, source: RepositorySource, { interceptedTarget }: RepositoryHttp): void => {
  assertAllowedRedirect(response.url, source.redirectHosts, interceptedTarget);
  if (!response.ok) throw hostHttpError(response, source);
};

/** An address without a known scheme is the app's own, under which an iPhone hands over what it has fetched. */
const assertAllowedRedirect = (
  address: string,
  hosts: ReadonlySet<string>,
  interceptedTarget: RepositoryHttp["interceptedTarget"],
): void => {
  const url = parseUrl(address);
  if (!url) return;
  const carried = interceptedTarget(url);
  if (carried !== null) {
    const target = parseUrl(carried);
    if (!target) throw createError(codebaseFailures.proxyInvalid);
    const isTrusted = target.protocol === "https:" && !target.username && !target.password && !target.port;
    if (!isTrusted || !hosts.has(target.hostname)) throw createError(codebaseFailures.proxyUntrusted);
    return;
  }
  const isOfService = url.protocol === "https:" && !url.port && hosts.has(url.hostname);
  if (/^https?:$/.test(url.protocol) && !isOfService) throw createError(codebaseFailures.redirected);
};

const downloadArchive = async (response: Response): Promise<Uint8Array<ArrayBuffer>> => {
  const bytes = await withTimeout(
    (signal) => readBodyWithin(response, maxArchiveBytes, signal),
    archiveMs,
    failureText(codebaseFailures.downloadTimeout),
  );
  if (!bytes) throw createError(codebaseFailures.archiveTooLarge);
  if (!isZip(bytes)) throw createError(codebaseFailures.noArchive);
  return bytes;
};

/** Begins with a file, with the end of an empty archive, or with the mark of one in several parts. */
const isZip = ([p, k, first, second]: Uint8Array): boolean =>
  p === 0x50 && k === 0x4b && [3, 5, 7].some((mark) => first === mark && second === mark + 1);
