import { buffer } from "node:stream/consumers";
import {
  type PhonePlatform,
  PluginFailure,
  type PluginMethods,
  type PluginOptions,
} from "../../bridge/plugin-calls.ts";
import type { PhoneAnswer, PhoneNetwork } from "./phone-network.ts";
import { requestBody } from "./request-body.ts";

/** The bridge's own HTTP: the page's fetch and request class end here for everything that is no GET. Answers come whole. */
export const createHttpPlugin = (network: PhoneNetwork, platform: PhonePlatform) => {
  const request = async (options: PluginOptions, method = textOf(options.method, "GET")): Promise<unknown> => {
    const headers = { ...(options.headers as Record<string, string> | undefined) };
    const contentTypeName =
      Object.keys(headers).find((name) => name.toLowerCase() === "content-type") ?? "Content-Type";
    const carriesBody = ["DELETE", "PATCH", "POST", "PUT"].includes(method.toUpperCase());
    const body = carriesBody ? requestBody(options.data, options.dataType, headers[contentTypeName], platform) : null;
    if (body?.contentType) headers[contentTypeName] = body.contentType;
    try {
      const answer = await network({
        url: withParameters(textOf(options.url, ""), options.params),
        method: method.toUpperCase(),
        headers,
        body: body?.bytes ?? null,
        followsRedirects: options.disableRedirects !== true,
        timeoutMs: Number(options.connectTimeout ?? options.readTimeout ?? 0),
      });
      return describe(answer, await buffer(answer.body), textOf(options.responseType, "text"), platform);
    } catch (error) {
      throw networkFailure(error, platform);
    }
  };

  return {
    request: (options) => request(options),
    get: (options) => request(options, "GET"),
    post: (options) => request(options, "POST"),
    put: (options) => request(options, "PUT"),
    patch: (options) => request(options, "PATCH"),
    delete: (options) => request(options, "DELETE"),
  } satisfies PluginMethods;
};

const textOf = (value: unknown, otherwise: string): string => (typeof value === "string" ? value : otherwise);

const withParameters = (address: string, parameters: unknown): string => {
  if (typeof parameters !== "object" || parameters === null || Object.keys(parameters).length === 0) return address;
  const url = new URL(address);
  for (const [name, value] of Object.entries(parameters)) {
    for (const one of [value].flat()) url.searchParams.append(name, String(one));
  }
  return url.href;
};

const describe = (answer: PhoneAnswer, bytes: Buffer, responseType: string, platform: PhonePlatform): unknown => {
  const { status, url } = answer;
  const headers = lowerCased(answer.headers);
  // Android reads an error's body as text or JSON, whatever was asked for.
  const isError = platform === "android" && status >= 400;
  const type = headers["content-type"]?.toLowerCase().includes("application/json")
    ? "json"
    : isError
      ? "text"
      : responseType;
  return {
    status,
    url,
    headers: platform === "ios" ? headers : answer.headers,
    data: readBody(bytes, type, platform),
    ...(isError && { error: true }),
  };
};

const readBody = (bytes: Buffer, type: string, platform: PhonePlatform): unknown => {
  switch (type) {
    case "json":
      return parsedJson(bytes.toString("utf8"), platform);
    case "arraybuffer":
    case "blob":
      return bytes.toString("base64");
    default:
      return wholeText(bytes, platform);
  }
};

/** Android reads line by line: it rewrites line ends and loses the last one. */
const wholeText = (bytes: Buffer, platform: PhonePlatform): string => {
  const text = bytes.toString("utf8");
  return platform === "android" ? text.replace(/\r\n?/g, "\n").replace(/\n$/, "") : text;
};

const parsedJson = (text: string, platform: PhonePlatform): unknown => {
  if (platform === "android" && text.trim() === "") return "";
  try {
    return JSON.parse(text);
  } catch {
    return platform === "android" ? text : "The data couldn’t be read because it isn’t in the correct format.";
  }
};

const lowerCased = (headers: Readonly<Record<string, string>>): Readonly<Record<string, string>> =>
  Object.fromEntries(Object.entries(headers).map(([name, value]) => [name.toLowerCase(), value]));

/** What the app is told when no answer comes. */
const networkFailure = (error: unknown, platform: PhonePlatform): PluginFailure => {
  if (error instanceof PluginFailure) return error;
  const { code = "", message } = error as NodeJS.ErrnoException;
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
