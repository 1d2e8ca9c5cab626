import type { EmulatedHost } from "#emulators/network/emulated-host.ts";
import { languageOfRequest } from "#emulators/network/request-language.ts";
import { naturalPace, type Pace } from "./pace.ts";
import { anthropicError } from "./protocols/vendor-errors.ts";
import { type ErrorResponse, handleModelCall, newId, secondsNow } from "./protocols/vendor-protocol.ts";
import { transcribeLive, transcribeUpload } from "./transcription.ts";
import { type Vendor, vendors } from "./vendors.ts";

export interface ModelHostOptions {
  readonly origin?: string;
  readonly pace?: Pace;
  /** Serves the vendors' own addresses too, so that providers without a base URL stay on this machine. */
  readonly standsInForVendors?: boolean;
}

/**
 * The model vendors as people reach them with a key of their own: "https://models.mossferry.test/openai/v1" and so on
 * for each of `vendors`. Any key works, except "wrong".
 */
export const createModelHost = ({
  origin = "https://models.mossferry.test",
  pace = naturalPace,
  standsInForVendors = false,
}: ModelHostOptions = {}): EmulatedHost => {
  const addresses = vendors.flatMap((vendor) => [
    { vendor, url: origin + vendor.path },
    ...(standsInForVendors && vendor.keyHeader ? [{ vendor, url: vendor.publicUrl }] : []),
  ]);
  const find = (url: string): { vendor: Vendor; path: string } | null => {
    const address = addresses.find((candidate) => url.startsWith(`${candidate.url}/`));
    return address
      ? { vendor: address.vendor, path: new URL(url).pathname.slice(new URL(address.url).pathname.length) }
      : null;
  };

  const respond = async (request: Request, vendor: Vendor, path: string): Promise<Response> => {
    const [firstProtocol] = vendor.protocols;
    if (!hasKey(request, vendor)) return refuse(firstProtocol.errors.wrongKey());
    if (request.method === "GET" && path === "/models") return Response.json(vendor.list(vendor.models));
    if (request.method === "POST") {
      const protocol = vendor.protocols.find((candidate) => candidate.handles(path));
      if (protocol)
        return handleModelCall(protocol, path, request, { pace, knows: (model) => vendor.knows.test(model) });
      if (path === "/audio/transcriptions") return transcribeUpload(request);
      if (path === "/realtime/client_secrets") {
        return Response.json({ value: newId("ek_"), expires_at: secondsNow() + 600 });
      }
    }
    return refuse({ status: 404, body: { error: { message: `Unknown request URL: ${request.method} ${path}` } } });
  };

  return {
    name: "models",
    origins: [...new Set(addresses.map(({ url }) => new URL(url).origin))],

    handle: async (request) => {
      const found = find(request.url);
      if (!found) return Response.json({ error: { message: "No such vendor here" } }, { status: 404 });
      const { vendor, path } = found;
      if (request.method === "OPTIONS") return preflightResponse(request, vendor);
      if (!admitsPage(request, vendor)) return refuse(noBrowsers);
      const response = await respond(request, vendor, path);
      if (request.headers.has("origin")) response.headers.set("access-control-allow-origin", "*");
      return response;
    },

    openSocket: (socket, request) => {
      const path = find(request.url)?.path;
      const secret = /openai-insecure-api-key\.(\S+)/.exec(request.headers.get("sec-websocket-protocol") ?? "")?.[1];
      if (path !== "/realtime" || !(secret ?? bearerKey(request))) {
        socket.close(1008, "Not allowed");
        return;
      }
      transcribeLive(socket, languageOfRequest(request), ({ type, session }) =>
        type === "session.update" ? { type: "session.updated", session } : null,
      );
    },
  };
};

const refuse = ({ status, body }: ErrorResponse): Response => Response.json(body, { status });

const bearerKey = (request: Request): string =>
  request.headers.get("authorization")?.replace(/^Bearer(?: |$)/i, "") ?? "";

const hasKey = (request: Request, { keyHeader }: Vendor): boolean => {
  if (!keyHeader) return true;
  const key = keyHeader === "authorization" ? bearerKey(request) : (request.headers.get(keyHeader) ?? "");
  return /^\S/.test(key) && key !== "wrong";
};

/** Anthropic serves web pages only when they say that they know what they do; the others serve all. */
const optIn = "anthropic-dangerous-direct-browser-access";

const admitsPage = ({ headers }: Request, { keyHeader }: Vendor): boolean =>
  keyHeader !== "x-api-key" || !headers.has("origin") || headers.get(optIn) === "true";

const noBrowsers = anthropicError(401, "authentication_error", `CORS requests must set '${optIn}' header`);

const preflightResponse = ({ headers }: Request, { keyHeader }: Vendor): Response => {
  const wanted = headers.get("access-control-request-headers") ?? "";
  if (keyHeader === "x-api-key" && !wanted.toLowerCase().includes(optIn)) return new Response(null, { status: 204 });
  return new Response(null, {
    status: 204,
    headers: {
      "access-control-allow-origin": "*",
      "access-control-allow-methods": "GET, POST, OPTIONS",
      "access-control-allow-headers": wanted || "*",
      "access-control-max-age": "600",
    },
  });
};
