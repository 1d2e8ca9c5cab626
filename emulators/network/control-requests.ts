import type { IncomingMessage, ServerResponse } from "node:http";
import { isPlainObject } from "#engine/shared/plain-data.ts";
import type { FaultBook } from "./fault-book.ts";
import type { FaultRule } from "./faults.ts";

/**
 * The network's own door, for people and for tests in other processes:
 * POST /_network/faults (one rule or a list, as JSON), DELETE /_network/faults, GET /_network/received?host=&path=.
 */
export const controlRequest = async (
  faults: FaultBook,
  path: string,
  incoming: IncomingMessage,
  outgoing: ServerResponse,
): Promise<void> => {
  const { pathname, searchParams } = new URL(path, "http://localhost");
  const reply = (status: number, body: unknown): void => {
    outgoing.writeHead(status, { "content-type": "application/json" }).end(JSON.stringify(body));
  };
  // A foreign page can send neither JSON nor DELETE here without asking first, and gets no permission.
  if (incoming.method === "POST" && pathname === "/faults") {
    if (!incoming.headers["content-type"]?.startsWith("application/json")) return reply(415, { error: "JSON only" });
    const rules = parseRules(Buffer.concat(await Array.fromAsync(incoming)).toString("utf8"));
    if (!rules) return reply(400, { error: "No fault rule, or a wrong field in one" });
    for (const rule of rules) faults.add(rule);
    return reply(200, { added: rules.length });
  }
  if (incoming.method === "DELETE" && pathname === "/faults") {
    faults.clear();
    return reply(200, {});
  }
  if (incoming.method === "GET" && pathname === "/received") {
    return reply(200, faults.received(Object.fromEntries(searchParams)));
  }
  return reply(404, { error: "Unknown control request" });
};

const parseRules = (text: string): readonly FaultRule[] | null => {
  try {
    const rules: unknown[] = [JSON.parse(text)].flat();
    return rules.every(isRule) ? rules : null;
  } catch {
    return null;
  }
};

/** Names that a rule does not have are refused, since a misspelt fault would silently be none, or hit every request. */
const isRule = (value: unknown): value is FaultRule => {
  if (!isPlainObject(value) || !isPlainObject(value.match)) return false;
  const { match, answer, drop, ...numbers } = value;
  return (
    Object.entries(match).every(([name, part]) => matchFields.has(name) && typeof part === "string") &&
    (answer === undefined || (isPlainObject(answer) && isAnswer(answer))) &&
    (drop === undefined || drop === "before" || drop === "after") &&
    Object.entries(numbers).every(([name, number]) => numberFields.has(name) && typeof number === "number")
  );
};

const isAnswer = ({ status, ...others }: Readonly<Record<string, unknown>>): boolean =>
  Number.isInteger(status) &&
  Number(status) >= 200 &&
  Number(status) <= 599 &&
  Object.keys(others).every((name) => name === "headers" || name === "body");

const matchFields: ReadonlySet<string> = new Set(["host", "method", "path"]);
const numberFields: ReadonlySet<string> = new Set(["times", "forMs", "delayMs", "cutAfterBytes", "stallMs"]);
