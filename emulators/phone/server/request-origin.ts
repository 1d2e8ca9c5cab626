import type { IncomingHttpHeaders, IncomingMessage } from "node:http";

/** The phone's own host names on this machine. Each is an origin of its own to the browser, and keeps the others out. */
export type PhoneHost =
  | { readonly name: "page" }
  /** Native requests of the page, spread over many names. */
  | { readonly name: "native-http" }
  /** The page of an emulated host in the phone's browser. */
  | { readonly name: "browser"; readonly shown: string }
  | { readonly name: "files" };

/** Null for any other name: a foreign page can point its own name at this machine, and still has to send it. */
export const phoneHostOf = ({ host = "" }: IncomingHttpHeaders): PhoneHost | null => {
  const name = host.replace(/:\d+$/, "");
  if (name === "localhost") return { name: "page" };
  if (name === "files.localhost") return { name: "files" };
  if (/^via\d+\.localhost$/.test(name)) return { name: "native-http" };
  const browsed = /^(.+)\.browser\.localhost$/.exec(name)?.[1];
  return browsed ? { name: "browser", shown: browsed } : null;
};

/** What acts for the app takes requests from its page alone. */
export const comesFromPage = (headers: IncomingHttpHeaders, pageOrigin: string): boolean =>
  headers.origin === undefined ? headers["sec-fetch-site"] === "same-origin" : headers.origin === pageOrigin;

/** A page from elsewhere can lead a window here, and can neither show nor read nor send anything. */
export const isCrossSite = ({ method, headers }: IncomingMessage): boolean => {
  const site = headers["sec-fetch-site"] ?? "none";
  if (site === "none" || site === "same-origin") return false;
  const isLink = headers["sec-fetch-mode"] === "navigate" && headers["sec-fetch-dest"] === "document";
  return !isLink || method !== "GET";
};
