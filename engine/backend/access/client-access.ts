import { withTimeout } from "#engine/shared/async.ts";
import { backendBaseUrl, clientHeaders } from "#engine/shared/build-settings.ts";
import { isPlainObject } from "#engine/shared/plain-data.ts";
import { backendRoutes } from "../http/backend-routes.ts";

export interface ClientAccessOptions {
  /** Lets every version pass without asking. */
  readonly development?: boolean;
  readonly timeoutMs?: number;
  readonly send?: typeof fetch;
}

const passTime = 60_000;

/**
 * Asks the backend whether this version of the app may still be used. The check fails with "UPGRADE_REQUIRED" when not,
 * and with "CLIENT_VERSION_VERIFICATION_FAILED" when nobody can tell. A pass holds for a minute.
 */
export const createClientAccessCheck = (
  baseUrl: string,
  { development = false, timeoutMs = 10_000, send }: ClientAccessOptions = {},
): (() => Promise<void>) => {
  const [firstRoute = baseUrl, secondRoute] = backendRoutes(baseUrl);
  let passedAt = Number.NEGATIVE_INFINITY;
  let running: Promise<void> | null = null;

  const ask = (route: string): Promise<Verdict> =>
    withTimeout((signal) => askRoute(send ?? fetch, route, signal), timeoutMs, "Client access deadline exceeded");

  const check = async (): Promise<void> => {
    let verdict = await ask(firstRoute).catch(() => "unreachable" as const);
    // Whoever could not be reached is asked again, for want of another.
    const next = secondRoute ?? (verdict === "unreachable" ? firstRoute : null);
    if (next !== null && (verdict === "unreachable" || verdict === "unavailable")) {
      verdict = await ask(next).catch((cause) => {
        throw new Error("CLIENT_VERSION_VERIFICATION_FAILED", { cause });
      });
    }
    if (verdict === "upgrade") throw new Error("UPGRADE_REQUIRED");
    if (verdict !== "allowed") throw new Error("CLIENT_VERSION_VERIFICATION_FAILED");
    passedAt = Date.now();
  };

  return async () => {
    // A clock that was set back must not make a pass last.
    if (development || Math.abs(Date.now() - passedAt) < passTime) return;
    running ??= check().finally(() => {
      running = null;
    });
    await running;
  };
};

/** The check of the running app, for all who need it. */
export const checkClientAccess = createClientAccessCheck(backendBaseUrl);

type Verdict = "allowed" | "upgrade" | "unavailable";

const askRoute = async (send: typeof fetch, route: string, signal: AbortSignal): Promise<Verdict> => {
  const url = `${route}/functions/v1/model-proxy/access`;
  const response = await send(url, { headers: clientHeaders, cache: "no-store", signal });
  if (response.status === 426) return "upgrade";
  if (!response.ok) return "unavailable";
  const body: unknown = await response.json();
  return isPlainObject(body) && body.allowed === true ? "allowed" : "unavailable";
};
