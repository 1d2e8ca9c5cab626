import type { IncomingMessage, ServerResponse } from "node:http";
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
    if (!rules) return reply(400, { error: "A fault rule needs a match" });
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

const isRule = (value: unknown): value is FaultRule =>
  typeof value === "object" &&
  value !== null &&
  "match" in value &&
  typeof value.match === "object" &&
  value.match !== null;
