import { attachmentDownloadPath, attachmentUploadPath, isAttachmentUpload } from "./attachment-requests.ts";
import { createFailoverFetch } from "./failover-fetch.ts";
import { fetchLayer } from "./fetch-layer.ts";

export interface BackendFetchOptions {
  readonly baseUrl: string;
  readonly apiKey: string;
  readonly send?: typeof fetch;
  /** The clock in milliseconds. */
  readonly now?: () => number;
}

/** The tables and functions that every route serves. */
const restFailoverPaths = new RegExp(
  `^/rest/v1/(?:${[
    "remote_agent_devices",
    "remote_agent_commands",
    "canvases",
    "nodes",
    "memories",
    "providers",
    "provider_secrets",
    "settings",
    "tombstones",
    "rpc/sync_revisions",
    "rpc/remote_agent_enqueue",
    "rpc/remote_agent_heartbeat",
    "rpc/remote_agent_claim",
    "rpc/remote_agent_claim_cancel",
    "rpc/remote_agent_finish",
  ].join("|")})$`,
);

/**
 * The fetch below the backend clients. Rows, uploads and downloads choose their routes apart from each other: a route
 * may be quick with one and refuse the other. The relay takes no uploads.
 */
export const createBackendFetch = ({
  relayUrl,
  send = fetch,
  now = Date.now,
  ...backend
}: BackendFetchOptions & { readonly relayUrl?: string }): typeof fetch => {
  const below = { ...backend, send, now };
  const rest = createFailoverFetch({ ...below, relayUrl, paths: restFailoverPaths });
  const uploads = createFailoverFetch({ ...below, paths: attachmentUploadPath });
  const downloads = createFailoverFetch({ ...below, relayUrl, paths: attachmentDownloadPath, downloads: true });
  return fetchLayer((url, init) => {
    const { method = "GET" } = init;
    const path = new URL(url).pathname;
    if (isAttachmentUpload(method, path)) return uploads(url, init);
    const reads = /^(?:GET|HEAD)$/i.test(method);
    return reads && attachmentDownloadPath.test(path) ? downloads(url, init) : rest(url, init);
  });
};

/** The fetch below sign-in and token refresh. Tokens never go over the relay. */
export const createTokenFailoverFetch = ({
  send = fetch,
  now = Date.now,
  ...backend
}: BackendFetchOptions): typeof fetch =>
  createFailoverFetch({ ...backend, send, now, paths: /^\/auth\/v1\/(?:oauth\/)?token$/ });
