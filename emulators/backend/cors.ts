/**
 * Which pages may ask the backend what. The phone's web view sends many requests as a page would, so a header missing
 * here fails in the app as it would with the real project.
 */
const allowed = {
  "access-control-allow-methods": "GET, HEAD, POST, PUT, PATCH, DELETE, OPTIONS",
  "access-control-allow-headers": [
    "authorization",
    "apikey",
    "content-type",
    "accept",
    "accept-profile",
    "content-profile",
    "prefer",
    "cache-control",
    "x-client-info",
    "x-upsert",
    "x-mossferry-client",
    "x-mossferry-version",
    "x-mossferry-turn-id",
    "x-mossferry-request-id",
    "x-goog-api-key",
    "anthropic-version",
    "anthropic-beta",
  ].join(", "),
  "access-control-max-age": "600",
};
const exposed = "x-mos-storage-downloads, content-length, content-range, date";

/** The native shells' pages, and pages served on this machine. */
const appOrigin = /^(?:capacitor|https?):\/\/(?:localhost|127\.0\.0\.1|\[::1\])(?::\d+)?$/;

export const isPreflight = (request: Request): boolean =>
  request.method === "OPTIONS" && request.headers.has("access-control-request-method");

export const preflightResponse = (): Response => new Response(null, { status: 204, headers: allowed });

/** The response, readable for the page that asked when it is one of the app's. */
export const withCorsHeaders = (request: Request, response: Response): Response => {
  const origin = request.headers.get("origin");
  if (!origin || !appOrigin.test(origin)) return response;
  const headers = new Headers(response.headers);
  headers.set("access-control-allow-origin", origin);
  headers.set("access-control-expose-headers", exposed);
  headers.append("vary", "origin");
  return new Response(response.body, { status: response.status, statusText: response.statusText, headers });
};
