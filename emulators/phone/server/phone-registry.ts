import { randomUUID } from "node:crypto";
import { existsSync, readdirSync } from "node:fs";
import type { IncomingMessage, Server, ServerResponse } from "node:http";
import { join } from "node:path";
import { text } from "node:stream/consumers";
import { type WebSocket, WebSocketServer } from "ws";
import { ownPaths } from "../bridge/own-paths.ts";
import { longResult, takenOverCode } from "../bridge/plugin-calls.ts";
import type { PushMessage } from "../emulated-phone.ts";
import type { PhoneNetwork } from "../native/http/phone-network.ts";
import { createNativePhone, type NativePhone } from "../native/native-phone.ts";
import { storedPushToken } from "../native/push-tokens.ts";
import { comesFromPage } from "./request-origin.ts";
import { fileBelow } from "./send-file.ts";

export interface PhoneRegistry {
  /** Takes a call of the page, or returns a result to it, that is too long for its socket. */
  carryLongText(incoming: IncomingMessage, outgoing: ServerResponse): Promise<void>;
  /** The saved file that an address of the viewer names. */
  fileAt(path: string): string | null;
  push(token: string, message: PushMessage): boolean;
  close(): void;
}

interface RegistryParts {
  readonly server: Server;
  readonly folder: string;
  readonly network: PhoneNetwork;
  readonly pageOrigin: string;
}

interface Phone {
  readonly native: NativePhone;
  readonly longResults: Map<string, string>;
  socket: WebSocket | null;
}

/** All phones of this server. Each is shown by one page at a time, and lives on between two of them. */
export const createPhoneRegistry = ({ server, folder, network, pageOrigin }: RegistryParts): PhoneRegistry => {
  const phones = new Map<string, Phone>();
  const sockets = new WebSocketServer({ noServer: true });

  /** Null unless the phone's own page asks. */
  const phoneOf = ({ headers, url = "" }: IncomingMessage): Phone | null => {
    const [path, query] = url.split("?");
    const asked = new URLSearchParams(query);
    const platform = asked.get("platform") === "ios" ? "ios" : "android";
    const name = `${asked.get("id")}${platform === "ios" ? "-ios" : ""}`;
    if (path !== ownPaths.native || !comesFromPage(headers, pageOrigin) || !isPhoneName(name)) return null;
    const known = phones.get(name);
    if (known) return known;
    const viewerUrl = `${pageOrigin.replace("localhost", "files.localhost")}/${name}`;
    const native = createNativePhone({ folder: join(folder, name), platform, network, viewerUrl });
    const phone = { native, longResults: new Map(), socket: null };
    phones.set(name, phone);
    return phone;
  };

  const run = (phone: Phone, call: string): void => {
    phone.native.call(call).catch((error: unknown) => console.error("This is no call to the emulated phone:", error));
  };

  const show = (phone: Phone, socket: WebSocket): void => {
    phone.socket?.close(takenOverCode, "The phone is shown elsewhere");
    phone.socket = socket;
    phone.longResults.clear();
    phone.native.send = (message) => {
      if (message.length < longResult) return socket.send(message);
      const id = randomUUID();
      phone.longResults.set(id, message);
      socket.send(id);
    };
    socket.on("message", (message) => run(phone, String(message)));
    socket.on("error", () => socket.terminate());
  };

  const isShared = server.listenerCount("upgrade") > 0;
  server.on("upgrade", (incoming, socket, head) => {
    // While the page is being written, its tools reload it over a socket of their own.
    const isOfTools = /^vite-(?:hmr|ping)$/.test(incoming.headers["sec-websocket-protocol"] ?? "");
    if (isShared && isOfTools && /^\/(?:\?|$)/.test(incoming.url ?? "")) return;
    const phone = phoneOf(incoming);
    if (phone) sockets.handleUpgrade(incoming, socket, head, (page) => show(phone, page));
    // A browser opens one socket to a place after the other: one left without a response would hold up the phone's.
    else socket.destroy();
  });

  return {
    carryLongText: async (incoming, outgoing) => {
      const phone = phoneOf(incoming);
      if (!phone) return void outgoing.writeHead(403).end();
      if (incoming.method === "POST") {
        // A page that leaves in the middle has called nothing.
        const call = await text(incoming).catch(() => null);
        if (call !== null) run(phone, call);
        return void outgoing.end();
      }
      const id = new URLSearchParams(incoming.url?.split("?")[1]).get("result") ?? "";
      outgoing.end(phone.longResults.get(id));
      phone.longResults.delete(id);
    },
    fileAt: (path) => {
      const [, name = "", ...rest] = path.split("/");
      return isPhoneName(name) ? fileBelow(join(folder, name, "files"), rest.join("/")) : null;
    },
    push: (token, message) => {
      const names = existsSync(folder) ? readdirSync(folder).filter(isPhoneName) : [];
      const name = names.find((each) => storedPushToken(join(folder, each)) === token);
      if (!name) return false;
      phones.get(name)?.native.push(message);
      return true;
    },
    close: () => {
      for (const { socket, native } of phones.values()) {
        socket?.terminate();
        native.close();
      }
    },
  };
};

/** The page's id for the phone, and whether it is the profile's iPhone. It names a folder: nothing else may pass. */
const isPhoneName = (name: string): boolean => /^[0-9a-f]{8}(?:-[0-9a-f]{4}){3}-[0-9a-f]{12}(?:-ios)?$/.test(name);
