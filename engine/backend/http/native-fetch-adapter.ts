import type { Platform } from "#engine/platform/platform.ts";
import { untilAborted } from "#engine/shared/async.ts";
import { backendRoutes, pathBelow } from "./backend-routes.ts";
import { fetchLayer } from "./fetch-layer.ts";
import { uploadProgressCallback, uploadProgressHeader, uploadWithProgress } from "./upload-progress.ts";

/**
 * Sends each request the way that brings it there whole. On a phone the page's fetch leads through the bridge's native
 * HTTP, which ruins every body that is neither text nor a file, cannot be aborted and tells no progress; the web view's
 * own objects lack these faults, but the server must allow what they send. A plain browser has just one fetch.
 */
export const createNativeFetchAdapter = (
  baseUrl: string,
  { name, http }: Pick<Platform, "name" | "http">,
  send: typeof fetch = fetch,
): typeof fetch => {
  const { webViewFetch, webViewXhr } = http;
  const routes = backendRoutes(baseUrl);
  const isStorage = (address: URL): boolean =>
    routes.some((route) => pathBelow(route, address)?.startsWith("/storage/v1/"));

  const deliver = async (url: string, init: RequestInit): Promise<Response> => {
    const address = new URL(url);
    const headers = new Headers(init.headers);
    const progressId = headers.get(uploadProgressHeader);
    if (progressId !== null) {
      headers.delete(uploadProgressHeader);
      const unmarked = { ...init, headers };
      const onProgress = isStorage(address) && uploadProgressCallback(progressId);
      if (!onProgress || !webViewXhr) return await deliver(url, unmarked);
      return await uploadWithProgress(new Request(url, unmarked), webViewXhr, onProgress);
    }
    if (!webViewFetch) return await send(url, init);

    const hasJson = Boolean(init.body) && Boolean(headers.get("content-type")?.includes("application/json"));
    if (name === "ios" && accountPath.test(address.pathname)) return await webViewFetch(url, init);
    if (name !== "web" && address.pathname.includes("/rest/v1/")) {
      return name === "ios" || hasJson ? await sendNamed(webViewFetch, address, init) : await send(url, init);
    }
    return await send(url, init.body && !hasJson && isStorage(address) ? await withFileBody(url, init) : init);
  };

  return fetchLayer(async (url, init) => {
    init.signal?.throwIfAborted();
    const response = deliver(url, init);
    try {
      return await untilAborted(response, init.signal);
    } catch (error) {
      // What still comes in after an abort is of no use to anyone.
      if (init.signal?.aborted) void response.then((late) => late.body?.cancel()).catch(() => undefined);
      throw error;
    }
  });
};

const accountPath = /\/auth\/v1\/(?:health|token|oauth\/token)$/;

/** The web view's own failures do not tell which request they are about. */
const sendNamed = async (send: typeof fetch, address: URL, init: RequestInit): Promise<Response> => {
  try {
    return await send(address.href, init);
  } catch (error) {
    if (init.signal?.aborted) throw error;
    const message = error instanceof Error ? error.message : "Network request failed";
    const { origin, pathname } = address;
    throw new Error(`${init.method ?? "GET"} ${origin}${pathname}: ${message}`, { cause: error });
  }
};

const withFileBody = async (url: string, init: RequestInit): Promise<RequestInit> => {
  // A request object knows the content type that belongs to a form's body.
  const request = new Request(url, init);
  const type = request.headers.get("content-type") ?? "application/octet-stream";
  const body = new File([await request.arrayBuffer()], "attachment", { type });
  init.signal?.throwIfAborted();
  return { ...init, headers: request.headers, body };
};
