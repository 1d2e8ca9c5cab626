/*
 * Holds fault rules and a bounded log of requests, both in memory. `record` logs a request and
 * hands back a function that fills in its status later, while `take` looks up the rule that
 * applies and counts its use. Lookup and log queries share `matches`, so a host, method or path
 * filter means the same in both.
 */
import type { FaultRule, ReceivedRequest } from "./faults.ts";

export type RequestMeta = Pick<ReceivedRequest, "method" | "url" | "headers" | "body">;

const keptRequests = 2_000;

/** The faults in force and the requests received, for all hosts of one network. */
export class FaultBook {
  #rules: { readonly rule: FaultRule; left: number; readonly until: number }[] = [];
  #received: { -readonly [Field in keyof ReceivedRequest]: ReceivedRequest[Field] }[] = [];

  add(rule: FaultRule): void {
    const until = rule.forMs === undefined ? Number.POSITIVE_INFINITY : Date.now() + rule.forMs;
    this.#rules.push({ rule, left: rule.times ?? Number.POSITIVE_INFINITY, until });
  }

  clear(): void {
    this.#rules = [];
    this.#received = [];
  }

  /** The fault for this request, used up by one. */
  take(host: string, request: RequestMeta): FaultRule | undefined {
    const now = Date.now();
    // Spent and expired rules go first, so the search sees usable ones alone. The oldest match
    // wins: with `times` 1, `left` drops to 0 and the next call removes the rule.
    this.#rules = this.#rules.filter((entry) => entry.left > 0 && entry.until > now);
    const entry = this.#rules.find(({ rule }) => matches(rule.match, host, request));
    if (entry) entry.left -= 1;
    return entry?.rule;
  }

  record(host: string, request: RequestMeta): (status: number) => void {
    const entry = { at: Date.now(), host, ...request, status: null as number | null };
    this.#received.push(entry);
    // The 2,001st entry pushes out the oldest 200 at once, which leaves 1,801.
    if (this.#received.length > keptRequests) this.#received.splice(0, keptRequests / 10);
    return (status) => {
      entry.status = status;
    };
  }

  received(match: FaultRule["match"] = {}): readonly ReceivedRequest[] {
    return this.#received.filter((entry) => matches(match, entry.host, entry));
  }
}

const matches = (match: FaultRule["match"], host: string, request: RequestMeta): boolean => {
  const url = new URL(request.url);
  return (
    (match.host === undefined || match.host === host || match.host === url.host) &&
    (match.method === undefined || match.method.toUpperCase() === request.method) &&
    (match.path === undefined || (url.pathname + url.search).includes(match.path))
  );
};
