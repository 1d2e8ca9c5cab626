import type { EmulatedHost } from "#emulators/network/emulated-host.ts";
import { anthropicError } from "./forms/refusals.ts";
import { answerCall, newId, type Refusal, secondsNow } from "./forms/vendor-form.ts";
import { naturalPace, type Pace } from "./pace.ts";
import { languageFor, transcribeLive, transcribeUpload } from "./transcription.ts";
import { type Vendor, vendors } from "./vendors.ts";

export interface ModelHostOptions {
  readonly origin?: string;
  readonly pace?: Pace;
  /** Another seed gives other answers to the same questions. */
  readonly seed?: number;
  /** Answers at the vendors' own addresses too, so that providers without a base URL stay on this machine. */
  readonly standsInForVendors?: boolean;
}

/**
 * The model vendors as people reach them with a key of their own: "https://models.mossferry.test/openai/v1" and so on
 * for each of `vendors`. Any key works, except "wrong".
 */
export const createModelHost = ({
  origin = "https://models.mossferry.test",
  pace = naturalPace,
  seed = 0,
  standsInForVendors = false,
}: ModelHostOptions = {}): EmulatedHost => {
  const doors = vendors.flatMap((vendor) => [
    { vendor, url: origin + vendor.path },
    ...(standsInForVendors && vendor.keyHeader ? [{ vendor, url: vendor.publicUrl }] : []),
  ]);
  const find = (url: string): { vendor: Vendor; path: string } | null => {
    const door = doors.find((candidate) => url.startsWith(`${candidate.url}/`));
    return door ? { vendor: door.vendor, path: new URL(url).pathname.slice(new URL(door.url).pathname.length) } : null;
  };

  const answer = async (request: Request, vendor: Vendor, path: string): Promise<Response> => {
    const [firstForm] = vendor.forms;
    if (!hasKey(request, vendor)) return refuse(firstForm.refusals.wrongKey());
    if (request.method === "GET" && path === "/models") return Response.json(vendor.list(vendor.models));
    if (request.method === "POST") {
      const form = vendor.forms.find((candidate) => candidate.asks(path));
      if (form) return answerCall(form, path, request, { pace, seed, knows: (model) => vendor.knows.test(model) });
      if (path === "/audio/transcriptions") return transcribeUpload(request);
      if (path === "/realtime/client_secrets") {
        return Response.json({ value: newId("ek_"), expires_at: secondsNow() + 600 });
      }
    }
    return refuse({ status: 404, body: { error: { message: `Unknown request URL: ${request.method} ${path}` } } });
  };

  return {
    name: "models",
    origins: [...new Set(doors.map(({ url }) => new URL(url).origin))],

    handle: async (request) => {
      const found = find(request.url);
      if (!found) return Response.json({ error: { message: "No such vendor here" } }, { status: 404 });
      const { vendor, path } = found;
      if (request.method === "OPTIONS") return permission(request, vendor);
      if (!admitsPage(request, vendor)) return refuse(noBrowsers);
      const response = await answer(request, vendor, path);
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
      transcribeLive(socket, languageFor(request), ({ type, session }) =>
        type === "session.update" ? { type: "session.updated", session } : null,
      );
    },
  };
};

const refuse = ({ status, body }: Refusal): Response => Response.json(body, { status });

const bearerKey = (request: Request): string => request.headers.get("authorization")?.replace(/^Bearer\s*/i, "") ?? "";

const hasKey = (request: Request, { keyHeader }: Vendor): boolean => {
  if (!keyHeader) return true;
  const key = keyHeader === "authorization" ? bearerKey(request) : (request.headers.get(keyHeader) ?? "");
  return key.trim() !== "" && key !== "wrong";
};

/** Anthropic answers web pages only when they say that they know what they do; the others answer all. */
const optIn = "anthropic-dangerous-direct-browser-access";

const admitsPage = ({ headers }: Request, { keyHeader }: Vendor): boolean =>
  keyHeader !== "x-api-key" || !headers.has("origin") || headers.get(optIn) === "true";

const noBrowsers = anthropicError(401, "authentication_error", `CORS requests must set '${optIn}' header`);

const permission = ({ headers }: Request, { keyHeader }: Vendor): Response => {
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
