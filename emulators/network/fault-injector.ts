import type { FaultRule, ReceivedRequest, RequestMatch } from "./faults.ts";

const keptRequests = 2_000;

/** The faults in force and the requests received, for all hosts of one network. */
export class FaultInjector {
  #rules: { readonly rule: FaultRule; left: number; readonly until: number }[] = [];
  #received: { -readonly [Field in keyof ReceivedRequest]: ReceivedRequest[Field] }[] = [];

  /** Called for each rule that will drop requests. */
  onDropRule: () => void = () => undefined;

  add(rule: FaultRule): void {
    const until = rule.forMs === undefined ? Number.POSITIVE_INFINITY : Date.now() + rule.forMs;
    this.#rules.push({ rule, left: rule.times ?? Number.POSITIVE_INFINITY, until });
    if (rule.drop) this.onDropRule();
  }

  /** Whether a request to come may be dropped. */
  get mayDrop(): boolean {
    const now = Date.now();
    return this.#rules.some(({ rule, left, until }) => rule.drop && left > 0 && until > now);
  }

  /** Ends all faults and forgets what was received. */
  clear(): void {
    this.#rules = [];
    this.#received = [];
  }

  /** Notes the request and finds its fault, which is used up by one. `noteStatus` completes the record. */
  receive(request: Omit<ReceivedRequest, "at" | "status">): {
    readonly request: ReceivedRequest;
    readonly fault: FaultRule | undefined;
    readonly noteStatus: (status: number) => void;
  } {
    const entry = { at: Date.now(), ...request, status: null as number | null };
    this.#received.push(entry);
    if (this.#received.length > keptRequests) this.#received.splice(0, keptRequests / 10);
    const noteStatus = (status: number): void => {
      entry.status = status;
    };
    return { request: entry, fault: this.#take(entry), noteStatus };
  }

  received(match: RequestMatch = {}): readonly ReceivedRequest[] {
    return this.#received.filter((entry) => matches(match, entry));
  }

  #take(request: ReceivedRequest): FaultRule | undefined {
    const now = Date.now();
    this.#rules = this.#rules.filter((entry) => entry.left > 0 && entry.until > now);
    const entry = this.#rules.find(({ rule }) => matches(rule.match, request));
    if (entry) entry.left -= 1;
    return entry?.rule;
  }
}

const matches = (match: RequestMatch, request: ReceivedRequest): boolean => {
  const url = new URL(request.url);
  return (
    (match.host === undefined || match.host === request.host || match.host === url.host) &&
    (match.method === undefined ? request.method !== "OPTIONS" : match.method.toUpperCase() === request.method) &&
    (match.path === undefined || (url.pathname + url.search).includes(match.path))
  );
};
