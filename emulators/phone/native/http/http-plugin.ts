/*
 * Carries a page's request through the phone network and shapes the outcome as the given platform
 * would. Header names, body text, broken JSON and error codes differ between Android and iOS, so
 * the platform is passed to nearly every step. An HTTP error status is still a normal result; a
 * rejection means that no complete response came.
 */
import { text } from "node:stream/consumers";
import { type PhonePlatform, PluginFailure, type PluginMethods } from "../../bridge/plugin-calls.ts";
import type { PhoneNetwork } from "./phone-network.ts";
import { type BridgeRequest, requestBody } from "./request-body.ts";

/** The bridge's own HTTP: the page's fetch and request class end here for everything that is no GET. Responses come whole. */
export const createHttpPlugin = (network: PhoneNetwork, platform: PhonePlatform) =>
  ({
    request: async (options) => {
      const request = options as unknown as BridgeRequest;
      // Lower-casing lets the content type be found however the page wrote it, and lets the line
      // below the body replace it instead of adding a second one.
      const headers = lowerCased(request.headers ?? {});
      const body = requestBody(request, headers["content-type"], platform);
      if (body?.contentType) headers["content-type"] = body.contentType;
      // The body is built before this point, so its errors pass unchanged. Reading the response
      // lies inside, so a connection lost halfway counts as a network failure.
      try {
        const { url, method } = request;
        const response = await network({ url, method, headers, body: body?.bytes ?? null });
        const responseHeaders = lowerCased(response.headers);
        const content = await text(response.body);
        return {
          status: response.status,
          url: response.url,
          headers: platform === "ios" ? responseHeaders : response.headers,
          data: responseHeaders["content-type"]?.toLowerCase().includes("application/json")
            ? parsedJson(content, platform)
            : wholeText(content, platform),
        };
      } catch (error) {
        throw networkFailure(error as NodeJS.ErrnoException, platform);
      }
    },
  }) satisfies PluginMethods;

/** Of names that differ in case alone, the last holds. */
const lowerCased = (headers: Readonly<Record<string, string>>): Record<string, string> =>
  Object.fromEntries(Object.entries(headers).map(([name, value]) => [name.toLowerCase(), value]));

/** Android reads line by line: it rewrites line ends and loses the last one. */
const wholeText = (content: string, platform: PhonePlatform): string =>
  platform === "android" ? content.replace(/\r\n?/g, "\n").replace(/\n$/, "") : content;

const parsedJson = (content: string, platform: PhonePlatform): unknown => {
  if (platform === "android" && content.trim() === "") return "";
  try {
    return JSON.parse(content);
  } catch {
    // Broken JSON does not fail the call: the app gets a string as data, the raw content on
    // Android and this sentence on iOS.
    return platform === "android" ? content : "The data couldn’t be read because it isn’t in the correct format.";
  }
};

/** What the app is told when no response comes. */
const networkFailure = ({ code = "", message }: NodeJS.ErrnoException, platform: PhonePlatform): PluginFailure => {
  // Codes outside the table, and errors without one, take the fallback: ECONNRESET gives
  // IOException with Node.js's message on Android, and the lost connection on iOS.
  const [androidCode, iosMessage] = failures[code] ?? ["IOException", "The network connection was lost."];
  return platform === "android"
    ? new PluginFailure(message, androidCode)
    : new PluginFailure(iosMessage, "NSURLErrorDomain");
};

const failures: Readonly<Record<string, readonly [androidCode: string, iosMessage: string]>> = {
  ENOTFOUND: ["UnknownHostException", "A server with the specified hostname could not be found."],
  EAI_AGAIN: ["UnknownHostException", "The Internet connection appears to be offline."],
  ECONNREFUSED: ["ConnectException", "Could not connect to the server."],
  EHOSTUNREACH: ["NoRouteToHostException", "Could not connect to the server."],
  ETIMEDOUT: ["SocketTimeoutException", "The request timed out."],
};
