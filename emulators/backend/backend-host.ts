import { join } from "node:path";
import type { EmulatedHost } from "#emulators/network/emulated-host.ts";
import {
  backendAnonKey,
  directBackendUrl,
  gatewayBackendUrl,
  regionalRelayUrl,
  siteUrl,
} from "#engine/shared/build-settings.ts";
import { type AuthService, createAuth } from "./auth/auth-service.ts";
import { backendSecret, createTokenSigner } from "./auth/signed-tokens.ts";
import type { Database, RequestHandler } from "./backend-types.ts";
import { isPreflight, preflightResponse, withCorsHeaders } from "./cors.ts";
import { openDatabase } from "./database/open-database.ts";
import { handleSite } from "./handle-site.ts";
import { createModelProxy, type ModelProxy, type ModelProxyOptions } from "./model-proxy/model-proxy.ts";
import { type NoticeSender, startNoticeSender } from "./notices/notice-sender.ts";
import { createRestService } from "./rest/rest-service.ts";
import { createReleases, type Releases } from "./site/releases.ts";
import { objectFiles } from "./storage/object-files.ts";
import { createObjectStore } from "./storage/object-store.ts";
import { createStorageService } from "./storage/storage-service.ts";

/** The hosted backend, small and on this machine: the project behind its gateway and on its own address, and the product's site. */
export interface EmulatedBackend extends EmulatedHost {
  /** Accounts and sessions without a browser, for tests and for the other emulators. */
  readonly auth: AuthService;
  readonly database: Database;
  /** The allowance of each account, and the versions of the app that are still served. */
  readonly models: Pick<ModelProxy, "budgets" | "oldestVersion">;
  readonly notices: NoticeSender;
  readonly releases: Releases;
}

export interface BackendOptions extends Pick<ModelProxyOptions, "pace" | "realVendors"> {
  /** Where everything is kept across restarts; without one it ends with the process. */
  readonly folder?: string;
}

export const createBackend = async ({ folder, ...modelOptions }: BackendOptions = {}): Promise<EmulatedBackend> => {
  const inside = (name: string): string | undefined => folder && join(folder, name);
  const database = await openDatabase({ folder: inside("database") });
  const secret = backendSecret(folder);
  const auth = createAuth(database, secret);
  const objects = createObjectStore(database, objectFiles(inside("objects")));
  const models = createModelProxy({ callerOf: auth.callerOf, ...modelOptions });
  const services: readonly (readonly [prefix: string, handle: RequestHandler])[] = [
    ["/auth/v1", auth.handle],
    ["/rest/v1", createRestService(database)],
    ["/storage/v1", createStorageService(objects, createTokenSigner(secret, "download"))],
    ["/functions/v1/model-proxy", models.handle],
  ];

  const releases = createReleases();

  const respond = async (request: Request): Promise<Response> => {
    if (isPreflight(request)) return preflightResponse();
    if (request.url.startsWith(`${siteUrl}/`)) return await handleSite(request, auth.signIn, releases);
    const path = pathWithin(request.url);
    const [prefix, handle] = services.find(([start]) => path.startsWith(`${start}/`)) ?? [];
    if (!prefix || !handle) return Response.json({ message: "no Route matched with those values" }, { status: 404 });
    if (needsKey.test(path) && request.headers.get("apikey") !== backendAnonKey)
      return Response.json(noKey, { status: 401 });
    const response = await handle(request, path.slice(prefix.length), auth.authenticate(request));
    // This is how the relay says that it serves attachments too.
    if (regionalRelayUrl && request.url.startsWith(regionalRelayUrl))
      response.headers.set("x-mos-storage-downloads", "1");
    return response;
  };

  return {
    name: "backend",
    origins: [...new Set([...backendUrls, siteUrl].map((url) => new URL(url).origin))],
    handle: async (request) => {
      const response = await respond(request);
      // The site is for browsers and for phones' own HTTP: it lets no page of another origin read it.
      return request.url.startsWith(`${siteUrl}/`) ? response : withCorsHeaders(request, response);
    },
    openSocket: models.openSocket,
    close: () => database.close(),
    auth,
    database,
    models,
    notices: await startNoticeSender(database),
    releases,
  };
};

const backendUrls = [gatewayBackendUrl, directBackendUrl, regionalRelayUrl].filter(Boolean);

/** What follows the backend's base in an address. */
const pathWithin = (address: string): string =>
  address.slice(backendUrls.find((url) => address.startsWith(`${url}/`))?.length ?? address.length);

/** Requests that the real gateway turns away without the project's public key. */
const needsKey = /^\/(?:rest\/v1\/|auth\/v1\/(?:health|token)\b)/;
const noKey = { message: "No API key found in request", hint: "No `apikey` request header or url param was found." };
