/*
 * Keeps emulated phones by name and joins each to the socket of the page that shows it. An upgrade
 * request is checked for its path, origin and phone name; then the phone is found or created, and
 * messages pass both ways between the page and the native side. Phones stay in the map when their
 * sockets go. Files and push tokens are looked up in the folders on disk, so these also work for a
 * phone that no page has opened since the start.
 */
import { existsSync, readdirSync } from "node:fs";
import type { Server } from "node:http";
import { join } from "node:path";
import { type WebSocket, WebSocketServer } from "ws";
import { type PhonePlatform, takenOverCode } from "../bridge/plugin-calls.ts";
import type { PushMessage } from "../emulated-phone.ts";
import { createPhoneNetwork } from "../native/http/phone-network.ts";
import { createNativePhone, type NativePhone } from "../native/native-phone.ts";
import { storedPushToken } from "../native/push-tokens.ts";
import { comesFromPage } from "./own-page.ts";
import { fileBelow } from "./send-file.ts";

export interface PhoneShelf {
  /** The saved file that an address of the viewer names. */
  fileAt(path: string): string | null;
  /**
   * False when no phone's folder holds the token. True says that the phone is known, even if no
   * page shows it and nothing was sent.
   */
  push(token: string, message: PushMessage): boolean;
  close(): void;
}

interface ShelfParts {
  readonly server: Server;
  readonly folder: string;
  readonly routes: Readonly<Record<string, string>>;
  readonly pageOrigin: string;
}

interface Phone {
  readonly native: NativePhone;
  /**
   * Null while no page shows the phone.
   */
  socket: WebSocket | null;
}

/** All phones of this server. Each is shown by one page at a time, and lives on between two of them. */
export const createPhoneShelf = ({ server, folder, routes, pageOrigin }: ShelfParts): PhoneShelf => {
  const phones = new Map<string, Phone>();
  // A first save of a large workspace is one message; beyond this it would fit no text.
  const sockets = new WebSocketServer({ noServer: true, maxPayload: 500_000_000 });

  // The platform matters only when the phone is created. It cannot differ later, because the name
  // carries it as the ending "-ios".
  const phoneAt = (name: string, platform: PhonePlatform): Phone => {
    const known = phones.get(name);
    if (known) return known;
    const native = createNativePhone({
      folder: join(folder, name),
      platform,
      network: createPhoneNetwork(routes, platform),
      viewerUrl: `${pageOrigin.replace("localhost", "files.localhost")}/${name}`,
    });
    const phone = { native, socket: null };
    phones.set(name, phone);
    return phone;
  };

  const show = (phone: Phone, socket: WebSocket): void => {
    phone.socket?.close(takenOverCode, "The phone is shown elsewhere");
    phone.socket = socket;
    phone.native.send = (message) => socket.send(message);
    const giveUp = (): void => socket.terminate();
    // A call that fails ends the connection at once, without waiting for a closing handshake.
    socket.on("message", (message) => void phone.native.call(String(message)).catch(giveUp));
    socket.on("error", giveUp);
    socket.on("close", () => {
      // The close event of a replaced socket arrives after its successor is set. Without this
      // check it would cut the new page off from pushes.
      if (phone.socket === socket) phone.socket = null;
    });
  };

  server.on("upgrade", (incoming, socket, head) => {
    const [path, query] = (incoming.url ?? "").split("?");
    // The socket is left untouched, so that another upgrade listener of the same server can take
    // it.
    if (path !== "/_phone/native") return;
    const asked = new URLSearchParams(query);
    const platform = asked.get("platform") === "ios" ? "ios" : "android";
    // A missing id becomes the text "null", which isPhoneName refuses below.
    const name = `${asked.get("id")}${platform === "ios" ? "-ios" : ""}`;
    if (!comesFromPage(incoming.headers, pageOrigin) || !isPhoneName(name)) return void socket.destroy();
    sockets.handleUpgrade(incoming, socket, head, (page) => show(phoneAt(name, platform), page));
  });

  return {
    fileAt: (path) => {
      // The path begins with a slash, so the first part is empty: "/<name>/a/b.txt" gives the name
      // and then "a/b.txt".
      const [, name = "", ...rest] = path.split("/");
      return isPhoneName(name) ? fileBelow(join(folder, name, "files"), rest.join("/")) : null;
    },
    push: (token, message) => {
      // The data folder may not exist yet, and entries that are no phone's are passed over.
      const names = existsSync(folder) ? readdirSync(folder).filter(isPhoneName) : [];
      const name = names.find((each) => storedPushToken(join(folder, each)) === token);
      if (!name) return false;
      phones.get(name)?.socket?.send(JSON.stringify({ pluginId: "PushService", eventName: "message", data: message }));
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
