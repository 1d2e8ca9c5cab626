/*
 * Serves model calls over HTTP and live dictation over a socket, and charges both to the account's
 * budget. `handle` checks the client's version, then the caller's role, then the path, and passes
 * paid work to `callModel` or `dictate`. Each of these reserves an amount before any model is
 * asked, works inside `settled`, and settles the reservation with a cost, or with 0 when the work
 * fails. A vendor listed in `realVendors` answers itself; otherwise the emulated models do. All
 * routes share one `budgets` object.
 */
import { modelFamilies, type VendorSlug, vendorSlugs } from "#emulators/models/known-models.ts";
import { naturalPace, type Pace } from "#emulators/models/pace.ts";
import { handleModelCall, type VendorProtocol } from "#emulators/models/protocols/vendor-protocol.ts";
import { parseFields, textOf } from "#emulators/models/read-json.ts";
import { transcribeLive, transcribeUpload } from "#emulators/models/transcription.ts";
import { protocolsBySlug } from "#emulators/models/vendors.ts";
import type { WebSocketPeer } from "#emulators/network/emulated-host.ts";
import { languageOfRequest } from "#emulators/network/request-language.ts";
import type { Caller, RequestHandler } from "../backend-types.ts";
import { type Budgets, createBudgets, type Reservation } from "./budgets.ts";
import { isOlder, unbillable } from "./call-rules.ts";
import { catalogueOf, modelListOf } from "./catalogue.ts";
import { relayDictation } from "./live-dictation.ts";
import { estimateCost, metered } from "./metering.ts";
import { askVendor, type RealVendors } from "./vendor-keys.ts";

export interface ModelProxyOptions {
  /** Whose token this is; live dictation sends it inside the socket. */
  readonly callerOf: (token: string) => Caller | null;
  readonly pace?: Pace;
  /** Vendors that answer themselves (see `vendorsWithKeys`); the emulated models answer for all others. */
  readonly realVendors?: RealVendors;
}

export interface ModelProxy {
  readonly handle: RequestHandler;
  openSocket(socket: WebSocketPeer, request: Request): void;
  readonly budgets: Budgets;
  /** Clients below this version are told to update. */
  oldestVersion: string;
}

/** The hosted models: one address for all vendors, which knows the account and bills its allowance. */
export const createModelProxy = ({ callerOf, pace = naturalPace, realVendors = {} }: ModelProxyOptions): ModelProxy => {
  const budgets = createBudgets();

  // Refusals for an unknown path or an unbillable body come before the reservation, so they leave
  // nothing to give back. The body is read once as text, which then serves the checks, the
  // estimate and the forwarded call.
  const callModel = async (request: Request, slug: VendorSlug, path: string, userId: string): Promise<Response> => {
    const protocol = protocolsBySlug[slug].find((candidate) => candidate.handles(path.replace(/\?.*$/, "")));
    if (!protocol) return refuse(404, "NOT_FOUND");
    const text = await request.text();
    const body = parseFields(text);
    const problem = unbillable(body);
    if (problem) return refuse(400, problem);
    // The body's model wins; otherwise it is taken from the path, so "/models/abc:generate" gives
    // "abc". With neither, the model is the empty string.
    const model = textOf(body.model) || (/\/models\/([^:]+):/.exec(path)?.[1] ?? "");
    const estimate = estimateCost(slug, model, text);
    const reservation = budgets.reserve(userId, estimate.wholeMicro);
    // A string from `reserve` is the code of a refusal, not a reservation, so there is nothing to
    // settle here.
    if (typeof reservation === "string") return refuse(402, reservation);
    return await settled(reservation, async () => {
      const response = await askModel(request, slug, protocol, path, text);
      if (!response.ok || !response.body) return hideVendorError(response, reservation);
      // The reservation stays open when this method returns; the callback settles it. If no cost
      // could be counted, the input part of the estimate is charged. A counted cost of 0 stands,
      // because `??` replaces only null and undefined.
      const counted = metered(response.body, slug, model, (micro) => reservation.settle(micro ?? estimate.inputMicro));
      // Only the content type is copied, so the vendor's other headers never reach the client.
      return new Response(counted, { headers: { "content-type": response.headers.get("content-type") ?? "" } });
    });
  };

  // A real vendor gets the path with its query, while the emulated protocol gets it without.
  const askModel = (request: Request, slug: VendorSlug, protocol: VendorProtocol, path: string, text: string) => {
    const vendor = realVendors[slug];
    if (vendor) return askVendor(slug, vendor, path, request, withUsage(path, text));
    const { method, url, headers, signal } = request;
    // `callModel` has already consumed the request's body, so the emulated model needs a new
    // request built from the text. Passing on the signal keeps a client's abort effective.
    const copy = new Request(url, { method, headers, body: text, signal });
    return handleModelCall(protocol, path.replace(/\?.*$/, ""), copy, {
      pace,
      // The model must belong to the vendor's family. For "ark" on "/responses" it must also match
      // `searches`: "deepseek-v4" passes both steps there only if the family knows it too.
      knows: (model) =>
        modelFamilies[slug].test(model) && (slug !== "ark" || path !== "/responses" || searches.test(model)),
    });
  };

  // Dictation has a flat price: the amount reserved is also the amount settled, whatever the
  // length of the recording.
  const dictate = async (request: Request, userId: string): Promise<Response> => {
    const reservation = budgets.reserve(userId, dictationMicro);
    if (typeof reservation === "string") return refuse(402, reservation);
    return await settled(reservation, async () => {
      const { headers, signal, url } = request;
      // The upload is buffered because it is used twice: to find the model in the form, and to be
      // sent on.
      const bytes = await request.arrayBuffer();
      const copy = new Request(url, { method: "POST", headers, body: bytes, signal });
      // Reading a form consumes the body, so a clone is parsed and `copy` stays readable for
      // `transcribeUpload`. An upload that is no valid form gives null instead of an error.
      const form = await copy
        .clone()
        .formData()
        .catch(() => null);
      // A model starting with "voxtral" selects "mistral"; any other name, a missing one or an
      // unreadable form selects "openai".
      const name = textOf(form?.get("model")).startsWith("voxtral") ? "mistral" : "openai";
      const vendor = realVendors[name];
      const response = vendor
        ? await askVendor(name, vendor, "/audio/transcriptions", copy, bytes)
        : await transcribeUpload(copy);
      if (!response.ok) return hideVendorError(response, reservation);
      reservation.settle(dictationMicro);
      return Response.json(await response.json());
    });
  };

  const proxy: ModelProxy = {
    budgets,
    oldestVersion: "0.1.0",

    handle: async (request, path, caller) => {
      // `oldestVersion` is read from `proxy` at each request, so a new value assigned to it takes
      // effect at once. This check precedes even "/access", which needs no account.
      if (isOlder(request.headers.get("x-mossferry-version"), proxy.oldestVersion))
        return refuse(426, "UPGRADE_REQUIRED");
      if (path === "/access") return Response.json({ allowed: true });
      if (caller?.role !== "authenticated") return refuse(401, "UNAUTHORIZED");
      const { userId } = caller;
      if (path === "/budget") return Response.json({ userId, ...budgets.of(userId) });
      if (path === "/dictation" && request.method === "POST") return dictate(request, userId);
      // "/openai/chat/completions" splits into "openai" and "/chat/completions". A path without a
      // second part, such as "/openai", does not match, leaves `name` undefined and ends as a 404.
      const [, name, rest = ""] = /^\/([a-z]+)(\/.+)$/.exec(path) ?? [];
      const slug = vendorSlugs.find((candidate) => candidate === name);
      if (!slug) return refuse(404, "NOT_FOUND");
      if (request.method === "POST") return callModel(request, slug, rest, userId);
      if (rest === "/catalog") return Response.json(catalogueOf(slug));
      return rest === "/models" ? Response.json(modelListOf(slug)) : refuse(404, "NOT_FOUND");
    },

    openSocket: (socket, request) => {
      if (!new URL(request.url).pathname.endsWith("/dictation/live")) {
        socket.close(1008, "Not allowed");
        return;
      }
      // Decides on a socket's authentication message. The token, the role, the version and the
      // budget must all pass; the reservation comes last, so a refused message holds no money.
      const admits = ({ type, token, version }: Readonly<Record<string, unknown>>): boolean => {
        const caller = type === "authenticate" ? callerOf(textOf(token)) : null;
        if (caller?.role !== "authenticated" || isOlder(textOf(version), proxy.oldestVersion)) return false;
        const reservation = budgets.reserve(caller.userId, dictationMicro);
        if (typeof reservation === "string") return false;
        // The full flat amount is charged when the socket closes, however long the dictation
        // lasted.
        socket.onClose(() => reservation.settle(dictationMicro));
        return true;
      };
      if (realVendors.openai) relayDictation(socket, realVendors.openai, admits);
      else
        transcribeLive(socket, languageOfRequest(request), (message) => (admits(message) ? { type: "ready" } : null));
    },
  };
  return proxy;
};

/** A minute of speech costs about this much. */
const dictationMicro = 6_000;

/** Ark's models with a web search of their own. */
const searches = /^(?:doubao-seed-(?:\d|character)|deepseek-v4|glm-5)/;

const refuse = (status: number, code: string): Response =>
  Response.json({ error: { code, message: code } }, { status });

/** Gives the reserved amount back when the work fails. */
const settled = async (reservation: Reservation, work: () => Promise<Response>): Promise<Response> => {
  try {
    // Without `await` here, a rejected promise would leave the function before `catch` could
    // return the amount. Error responses do not throw; `hideVendorError` settles those.
    return await work();
  } catch (error) {
    reservation.settle(0);
    throw error;
  }
};

/**
 * What a vendor says about a failed call concerns our account with it, and may quote the key. The status tells enough;
 * but a refused key or an unpaid bill is our fault, and the client would take it for its own.
 */
const hideVendorError = (response: Response, reservation: Reservation): Response => {
  reservation.settle(0);
  // The body will not be read, so it is cancelled to let go of the vendor's connection.
  void response.body?.cancel();
  // 401 and 503 both become 502, while 400 and 429 pass through unchanged.
  const status = [401, 402, 403].includes(response.status) || response.status >= 500 ? 502 : response.status;
  const retryAfter = response.headers.get("retry-after");
  return Response.json(
    { error: { message: "the upstream model request failed" } },
    { status, headers: retryAfter ? { "retry-after": retryAfter } : {} },
  );
};

/** Streams of chat completions tell the tokens only when asked, and without them nothing can be billed. */
const withUsage = (path: string, text: string): string => {
  // Other calls keep their exact text. For a streamed chat completion, this replaces any
  // `stream_options` the client sent.
  const body = parseFields(text);
  if (path !== "/chat/completions" || body.stream !== true) return text;
  return JSON.stringify({ ...body, stream_options: { include_usage: true } });
};
