/*
 * Stands between a client's socket and a vendor's realtime socket. The client's first message
 * decides whether a connection is opened at all; after that audio goes one way and the vendor's
 * messages the other. When one side closes, the other is closed too.
 */
import { WebSocket } from "ws";
import { type Fields, parseFields } from "#emulators/models/read-json.ts";
import type { WebSocketPeer } from "#emulators/network/emulated-host.ts";
import type { RealVendor } from "./vendor-keys.ts";

/** Leads a dictation to the vendor that really listens. `admits` judges the client's first message. */
export const relayDictation = (
  socket: WebSocketPeer,
  { url, key }: RealVendor,
  admits: (message: Fields) => boolean,
): void => {
  let vendor: WebSocket | null = null;
  const connect = (): WebSocket => {
    // Replacing "http" also serves "https", which becomes "wss".
    const address = `${url.replace(/^http/, "ws")}/realtime?intent=transcription`;
    const connection = new WebSocket(address, { headers: { authorization: `Bearer ${key}` } });
    connection.on("open", () => connection.send(JSON.stringify({ type: "session.update", session: transcription })));
    connection.on("message", (data) => {
      const text = String(data);
      socket.send(parseFields(text).type === "session.updated" ? JSON.stringify({ type: "ready" }) : text);
    });
    connection.on("error", () => socket.send(JSON.stringify({ type: "error", error: { message: "Not available" } })));
    connection.on("close", () => socket.close());
    return connection;
  };
  socket.onMessage((text) => {
    const message = parseFields(text);
    if (vendor) {
      // Other messages are dropped, so a client cannot change the session set up here. Audio sent
      // before the connection is open is lost, so clients wait for "ready".
      const isAudio = message.type === "input_audio_buffer.append" || message.type === "input_audio_buffer.commit";
      if (isAudio && vendor.readyState === WebSocket.OPEN) vendor.send(text);
    } else if (admits(message)) {
      vendor = connect();
    } else {
      socket.close(1008, "Not allowed");
    }
  });
  socket.onClose(() => vendor?.close());
};

/**
 * Without turn detection the vendor does not end a turn by itself; the client's commit does.
 */
const transcription = {
  type: "transcription",
  audio: {
    input: {
      format: { type: "audio/pcm", rate: 24_000 },
      transcription: { model: "gpt-live-transcribe", delay: "minimal" },
      turn_detection: null,
    },
  },
};
