/*
 * Answers web socket upgrades for emulated hosts, with a fault rule able to disturb each one. The
 * rule may delay the upgrade, drop it or refuse it with an HTTP status; otherwise the handshake is
 * completed and the host receives a peer whose traffic the same rule goes on shaping. Raw sockets
 * are held in a shared set from arrival until they close, so closing everything also reaches those
 * still being delayed.
 */
import type { IncomingMessage } from "node:http";
import type { Duplex } from "node:stream";
import { type WebSocket, WebSocketServer } from "ws";
import { wait } from "#engine/shared/async.ts";
import type { EmulatedHost, WebSocketPeer } from "./emulated-host.ts";
import type { FaultInjector } from "./fault-injector.ts";
import type { FaultRule } from "./faults.ts";
import { describeRequest } from "./in-process-network.ts";

export interface WebSockets {
  /** Leads a web socket to its host, with the faults that are due. */
  open(host: EmulatedHost, request: Request, upgrade: Upgrade): Promise<void>;
  close(): void;
}

interface Upgrade {
  readonly incoming: IncomingMessage;
  readonly socket: Duplex;
  readonly head: Buffer;
}

export const createWebSockets = (faults: FaultInjector): WebSockets => {
  const server = new WebSocketServer({ noServer: true });
  const connections = new Set<Duplex>();
  const open: WebSockets["open"] = async (host, request, { incoming, socket, head }) => {
    const closed = new AbortController();
    connections.add(socket);
    // Without a listener an "error" event would be thrown. Destroying the socket leads to "close",
    // which tidies the set and aborts pending waits.
    socket.on("error", () => socket.destroy());
    socket.on("close", () => {
      connections.delete(socket);
      closed.abort();
    });
    const { request: received, fault, noteStatus } = faults.receive(describeRequest(host, request, null));
    if (fault?.delayMs) await wait(fault.delayMs, closed.signal);
    if (fault?.drop) return void socket.destroy();
    if (fault?.response) {
      noteStatus(fault.response.status);
      return void socket.end(refusal(fault.response.status));
    }
    await fault?.before?.(received);
    server.handleUpgrade(incoming, socket, head, (client) => {
      noteStatus(101);
      host.openSocket?.(peerOf(client, fault, closed.signal), request);
    });
  };

  return {
    open,
    close: () => {
      for (const socket of connections) socket.destroy();
    },
  };
};

const refusal = (status: number): string =>
  `HTTP/1.1 ${status} Refused\r\nconnection: close\r\ncontent-length: 0\r\n\r\n`;

const peerOf = (client: WebSocket, fault: FaultRule | undefined, closed: AbortSignal): WebSocketPeer => {
  // Without a limit this stays infinite and never falls below zero. With a limit of 10, messages
  // of 6 and 4 bytes still go out; one more byte makes it -1, and that message is not sent.
  let left = fault?.cutAfterBytes ?? Number.POSITIVE_INFINITY;
  // Each send and the close queue up behind this promise, so a stalled message cannot be
  // overtaken.
  let sending = Promise.resolve();
  client.on("error", () => client.terminate());
  return {
    send: (message) => {
      sending = sending.then(async () => {
        if (fault?.stallMs) await wait(fault.stallMs, closed).catch(() => undefined);
        left -= Buffer.byteLength(message);
        if (left < 0) client.terminate();
        else client.send(message);
      });
    },
    close: (code, reason) => void sending.then(() => client.close(code, reason)),
    onMessage: (listener) =>
      client.on("message", (data) => {
        if (fault?.stopsReading) client.pause();
        listener(String(data));
      }),
    onClose: (listener) => client.on("close", listener),
  };
};
