import { isPlainObject } from "#engine/shared/plain-data.ts";
import { collectErrorTexts, errorStatus, isRefusedRequest } from "./model-errors.ts";
import type { ConnectionFault } from "./model-turn.ts";

/** What kind of failure a connection test has met. A kind and no more: the vendor's own words may repeat the key. */
export const connectionFault = (failure: unknown, apiKey: string | undefined): ConnectionFault => {
  if (failure instanceof DOMException && failure.name === "TimeoutError") return "silent";
  // The client library tries again by itself, and then wraps what it met.
  const error = (isPlainObject(failure) && failure.lastError) || failure;
  const status = errorStatus(error);
  const isAboutKey = /api[ _-]?key/i.test(collectErrorTexts(error).join(" "));
  // One vendor answers a wrong key with 400, and the library does not even ask without one.
  if (status === 401 || (isAboutKey && (status === undefined || status === 400))) return apiKey ? "key" : "no-key";
  if (status === undefined) return unsendable.test(apiKey ?? "") ? "key" : "unreachable";
  if (status === 403) return "forbidden";
  if (status === 402 || status === 429) return "limit";
  if (status >= 500) return "down";
  return isRefusedRequest(error) ? "model" : "not-found";
};

/** What a header cannot carry, and a key may pick up when it is copied. */
const unsendable = /[\u0100-\uffff]/;
