import { untilAborted } from "#engine/shared/async.ts";
import { attachmentDownloadPath, isAttachmentUpload } from "./attachment-requests.ts";
import { fetchWithTimeout } from "./fetch-guards.ts";
import { fetchLayer } from "./fetch-layer.ts";
import type { TokenSource } from "./token-source.ts";

/** Gives each request time for what it carries, and repeats one that was refused for its token once with a new one. */
export const fetchWithTokenRefresh = (tokens: TokenSource, send: typeof fetch = fetch): typeof fetch =>
  fetchLayer(async (url, init) => {
    const sendInTime = fetchWithTimeout(send, await timeoutFor(url, init));
    const response = await sendInTime(url, init);
    const headers = new Headers(init.headers);
    const oldToken = response.status === 401 ? bearerToken(headers) : null;
    if (!oldToken) return response;
    const renewal = tokens.refreshAccessToken(oldToken).catch(() => null);
    const newToken = await untilAborted(renewal, init.signal);
    if (!newToken || newToken === oldToken) return response;
    void response.body?.cancel().catch(() => undefined);
    headers.set("authorization", `Bearer ${newToken}`);
    return await sendInTime(url, { ...init, headers });
  });

const bearerToken = (headers: Headers): string | null =>
  /^Bearer\s+(.+)$/i.exec(headers.get("authorization") ?? "")?.[1]?.trim() ?? null;

const maxTimeout = 180_000;

const timeoutFor = async (url: string, { method = "GET", body }: RequestInit): Promise<number> => {
  const { pathname: path, searchParams } = new URL(url);
  const readsWholeCards = path.endsWith("/rest/v1/nodes") && searchParams.get("select") === "*";
  const downloads = method.toUpperCase() === "GET" && (readsWholeCards || attachmentDownloadPath.test(path));
  if (downloads || isAttachmentUpload(method, path)) return maxTimeout;
  return restTimeoutForBody(await restBodyBytes(method, path, body));
};

/** Tables that take whole conversations at once. */
const largeBodyRestPaths = /\/rest\/v1\/(?:canvases|nodes|memories|providers|provider_secrets|settings|tombstones)$/;

/** The size of what a request writes to one of those tables; 0 for any other request. */
const restBodyBytes = async (method: string, path: string, body: RequestInit["body"]): Promise<number> => {
  if (!body || !/^(?:POST|PATCH)$/i.test(method) || !largeBodyRestPaths.test(path)) return 0;
  return (await new Response(body).arrayBuffer()).byteLength;
};

/** 30 s, and beyond half a mebibyte a second more for each 32 KiB. */
const restTimeoutForBody = (bytes: number): number =>
  bytes > 524_288 ? Math.min(maxTimeout, 30_000 + Math.ceil(bytes / 32_768) * 1_000) : 30_000;
