import { isPlainObject } from "./plain-data.ts";

/**
 * Whether a failure, or its text, tells of a connection that broke, never came about or took too long, and not of what was
 * asked. Each web view and phone has its own words for it, and often they are all that is left of the error.
 */
export const isConnectionFailure = (failure: unknown): boolean =>
  typeof failure === "string"
    ? connectionWords.test(failure)
    : causesOf(failure).some(
        ({ name, code, message }) =>
          name === "TimeoutError" || connectionCodes.has(String(code)) || connectionWords.test(String(message)),
      );

/**
 * Whether the status is the word of a gateway that got no answer from the service behind it. Hosted projects have codes of
 * their own for that, from 520 to 544. What was asked for may have happened all the same.
 */
export const isGatewayFailure = (status: number): boolean => status === 408 || status >= 502;

/** The code with which the connection broke, from the error or what caused it; "" for none. */
export const connectionCode = (error: unknown): string =>
  causesOf(error)
    .map(({ code }) => String(code))
    .find((code) => connectionCodes.has(code)) ?? "";

/** The error and what caused it. Causes may go round in a circle; five are enough to find the connection's own. */
const causesOf = (error: unknown): readonly Readonly<Record<string, unknown>>[] => {
  const causes: Readonly<Record<string, unknown>>[] = [];
  for (let cause = error; causes.length < 5 && isPlainObject(cause); cause = cause.cause ?? cause.originalError) {
    causes.push(cause);
  }
  return causes;
};

const systemCodes = "ETIMEDOUT ECONNRESET ECONNREFUSED ENOTFOUND EAI_AGAIN ENETUNREACH EHOSTUNREACH".split(" ");

const connectionCodes: ReadonlySet<string> = new Set([
  ...systemCodes,
  // Node.js
  "UND_ERR_SOCKET",
  "UND_ERR_CONNECT_TIMEOUT",
  "UND_ERR_HEADERS_TIMEOUT",
  "UND_ERR_BODY_TIMEOUT",
  // Android
  "UnknownHostException",
  "ConnectException",
  "SocketException",
  "SocketTimeoutException",
  // iOS, whose words are in the phone's language
  "NSURLErrorDomain",
]);

/** An agent may quote what a program on its computer said, so the words must not fit too much. */
const connectionWords = new RegExp(
  [
    ...systemCodes,
    "timeout",
    // Chromium
    "failed to fetch",
    "network error$",
    "ERR_NETWORK_CHANGED",
    "ERR_INTERNET_DISCONNECTED",
    // WebKit and iOS
    "\\bload failed",
    "network connection was lost",
    "internet connection appears to be offline",
    "could not connect to the server",
    "specified hostname could not be found",
    "request timed out",
    // iOS in Chinese
    "网络连接已中断",
    "已断开与互联网的连接",
    // Android
    "unable to resolve host",
    "failed to connect to \\S*/",
    "(?:read|connect|handshake) timed out",
    "connection reset$",
    "software caused connection abort",
    "unexpected end of stream",
    // Firefox, Node.js and others
    "NetworkError",
    "network request failed",
    "fetch failed",
    // The app itself, which hides the reason: it might quote a token
    "unable to reach the OAuth token endpoint",
  ].join("|"),
  "i",
);
