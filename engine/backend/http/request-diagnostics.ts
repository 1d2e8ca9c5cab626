import { directBackendUrl, gatewayBackendUrl } from "#engine/shared/build-settings.ts";
import { parseUrl } from "#engine/shared/public-urls.ts";
import { fetchLayer } from "./fetch-layer.ts";
import { errorKind, type StorageErrorFields, storageErrorFields } from "./traced-errors.ts";

/** What the phone's diagnostics learn of a request: no query, no body, no path that names somebody's data. */
export interface RequestTrace extends StorageErrorFields {
  readonly kind: "request";
  readonly id: number;
  readonly route: "direct" | "gateway" | "other";
  readonly path: string;
  readonly method: string;
  readonly event: "start" | "headers" | "failed";
  readonly elapsedMs: number;
  /** With "headers" only. */
  readonly status?: number;
  /** With "failed" only. */
  readonly error?: string;
}

let lastTraceId = 0;

/** Requests and syncs share the count, so that no two of their records share an id. */
export const nextTraceId = (): number => {
  lastTraceId += 1;
  return lastTraceId;
};

/** Writes a record when a request begins and when its response begins or it fails. */
export const fetchWithRequestDiagnostics = (
  send: typeof fetch,
  write: (trace: RequestTrace) => void,
  clock: () => number = () => performance.now(),
): typeof fetch =>
  fetchLayer(async (url, init) => {
    const startedAt = clock();
    const request = { kind: "request", id: nextTraceId(), ...describeRequest(new URL(url), init.method) } as const;
    const trace = (event: RequestTrace["event"], details: Partial<RequestTrace> = {}): void => {
      try {
        write({ ...request, event, elapsedMs: Math.round(clock() - startedAt), ...details });
      } catch {
        // A request does not depend on its record.
      }
    };
    trace("start");
    try {
      const response = await send(url, init);
      trace("headers", { status: response.status });
      return response;
    } catch (error) {
      trace("failed", { error: errorKind(error), ...storageErrorFields(error) });
      throw error;
    }
  });

const describeRequest = (url: URL, method = "GET"): Pick<RequestTrace, "route" | "path" | "method"> => ({
  route: url.host === directHost ? "direct" : url.host === gatewayHost ? "gateway" : "other",
  path: redactRequestPath(url),
  method: methods.has(method) ? method : "other",
});

// The settings of a build may be wrong, and the app must start all the same.
const directHost = parseUrl(directBackendUrl)?.host;
const gatewayHost = parseUrl(gatewayBackendUrl)?.host;
const methods: ReadonlySet<string> = new Set(["GET", "POST", "PUT", "PATCH", "DELETE", "HEAD", "OPTIONS"]);

/** The path if it tells nothing of a person, else at most that the request was about files. */
export const redactRequestPath = (url: URL): string => {
  const path = url.pathname.replace(/^\/supabase(?=\/)/, "");
  if (harmlessPath.test(path)) return path;
  return path.startsWith("/storage/v1/") ? "/storage/v1/[redacted]" : "/[redacted]";
};

const harmlessPath = new RegExp(
  `^/(?:auth/v1/(?:health|token|oauth/token)|rest/v1/(?:${[
    "push_devices",
    "canvases",
    "nodes",
    "memories",
    "providers",
    "provider_secrets",
    "settings",
    "tombstones",
    "remote_agent_devices",
    "remote_agent_commands",
    "rpc/sync_revisions",
  ].join("|")}))$`,
);
