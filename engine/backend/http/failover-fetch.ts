import { untilAborted, withTimeout } from "#engine/shared/async.ts";
import { isGatewayFailure } from "#engine/shared/connection-failure.ts";
import { plainObjectFrom } from "#engine/shared/plain-data.ts";
import { backendRoutes, pathBelow } from "./backend-routes.ts";
import { fetchLayer } from "./fetch-layer.ts";
import { trackBody } from "./track-body.ts";

export interface FailoverOptions {
  readonly baseUrl: string;
  readonly apiKey: string;
  readonly relayUrl?: string | undefined;
  readonly send: typeof fetch;
  /** The clock in milliseconds. */
  readonly now: () => number;
  /** The paths below the base that may take any route. Every other request goes where its caller sends it. */
  readonly paths: RegExp;
  /** The relay then serves only while its health response offers downloads. */
  readonly downloads?: boolean;
}

/** A way to the backend and what is known of it. */
export interface BackendRoute {
  readonly url: string;
  /** Milliseconds to a response; infinite when unknown or no longer believed. */
  latency: number;
  /** The route is not chosen before this time. */
  failedUntil: number;
  /** Raised by each penalty, which a probe sent before it must not lift. */
  generation: number;
  /** Whether the route may be chosen at all. */
  eligible: boolean;
}

const probeInterval = 60_000;
const probeTimeout = 2_500;
const penaltyTime = 30_000;

/**
 * Sends each request over the route that responds fastest, as far as probes and earlier responses tell. A failed request is
 * not repeated on another route, since the backend may have acted on it: it only steers those to come.
 */
export const createFailoverFetch = (options: FailoverOptions): typeof fetch => {
  const { baseUrl, relayUrl, apiKey, send, now, paths, downloads = false } = options;
  const ownRoutes = backendRoutes(baseUrl);
  const isRelay = (url: string): boolean => !ownRoutes.includes(url);
  const routes = backendRoutes(baseUrl, relayUrl).map((url): BackendRoute => {
    const eligible = !(downloads && isRelay(url));
    return { url, latency: Number.POSITIVE_INFINITY, failedUntil: 0, generation: 0, eligible };
  });
  const [first, second] = routes;
  if (!first || !second) return send;

  let current = first;
  let probing = false;
  let probedAt = Number.NEGATIVE_INFINITY;
  /** Settles with the first healthy route of the latest probes, or once all have failed. */
  let firstHealthy: Promise<unknown> = Promise.resolve();

  const choose = (): BackendRoute => {
    current = chooseRoute(routes, current, now());
    return current;
  };

  const penalise = (route: BackendRoute): void => {
    route.generation += 1;
    route.failedUntil = now() + penaltyTime;
    route.latency = Number.POSITIVE_INFINITY;
    choose();
  };

  const probeAll = (): void => {
    probing = true;
    probedAt = now();
    const probes = routes.map(probe);
    firstHealthy = Promise.any(probes).catch(() => undefined);
    void Promise.allSettled(probes).then(() => {
      probing = false;
    });
  };

  const probe = async (route: BackendRoute): Promise<void> => {
    const { generation } = route;
    const sentAt = now();
    const health = await askHealth(send, route.url, apiKey);
    const isWithoutOffer = health?.offersDownloads === false && downloads && isRelay(route.url);
    const isHealthy = health !== null && !isWithoutOffer;
    if (route.generation === generation) {
      if (isHealthy) Object.assign(route, { eligible: true, latency: now() - sentAt, failedUntil: 0 });
      else route.failedUntil = now() + penaltyTime;
      if (isWithoutOffer) route.eligible = false;
      choose();
    }
    if (!isHealthy) throw new Error(`${route.url} is not healthy`);
  };

  return fetchLayer(async (url, init) => {
    const address = new URL(url);
    const path = pathBelow(first.url, address);
    if (path === null || !paths.test(path)) return await send(url, init);

    init.signal?.throwIfAborted();
    // A clock that was set back must not put the probes off, which also end penalties.
    if (!probing && Math.abs(now() - probedAt) >= probeInterval) probeAll();
    // No longer than the probes' own time limit.
    if (!Number.isFinite(current.latency)) await untilAborted(firstHealthy, init.signal);

    const route = choose();
    const sentAt = now();
    const onFailure = (): void => {
      if (!init.signal?.aborted || init.signal.reason?.name === "TimeoutError") penalise(route);
    };
    try {
      const target = `${route.url}${path}${address.search}`;
      const response = await send(target, { ...init, redirect: "error", cache: "no-store" });
      if (isGatewayFailure(response.status)) penalise(route);
      else if (response.ok) route.latency = smoothedLatency(route.latency, now() - sentAt);
      return trackBody(response, (how) => how === "failed" && onFailure());
    } catch (error) {
      onFailure();
      throw error;
    }
  });
};

/** The fastest route that works, the earlier of equals; but the current one stays until another is clearly faster. */
export const chooseRoute = (routes: readonly BackendRoute[], current: BackendRoute, now: number): BackendRoute => {
  const working = routes.filter((route) => route.eligible && route.failedUntil <= now);
  const lowest = Math.min(...working.map((route) => route.latency));
  const fastest = working.find((route) => route.latency === lowest);
  if (!fastest) return current;
  return !working.includes(current) || lowest + 50 < current.latency * 0.8 ? fastest : current;
};

const smoothedLatency = (old: number, elapsed: number): number =>
  Number.isFinite(old) ? old * 0.8 + elapsed * 0.2 : elapsed;

/** What a route tells of itself, or null when it does not respond as the backend does. */
const askHealth = async (
  send: typeof fetch,
  routeUrl: string,
  apiKey: string,
): Promise<{ readonly offersDownloads: boolean } | null> => {
  try {
    return await withTimeout(async (signal) => {
      const url = `${routeUrl}/auth/v1/health`;
      const response = await send(url, { headers: { apikey: apiKey }, signal, redirect: "error", cache: "no-store" });
      if (!response.ok || plainObjectFrom(await response.text())?.name !== "GoTrue") return null;
      return { offersDownloads: response.headers.get("x-mos-storage-downloads") === "1" };
    }, probeTimeout);
  } catch {
    return null;
  }
};
