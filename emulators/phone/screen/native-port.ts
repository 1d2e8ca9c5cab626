import { failureText, PluginFailure, takenOverCode } from "../bridge/plugin-calls.ts";

/** The way to the phone's native side. */
export interface NativePort {
  /** Sends a call as the bridge script has written it. */
  send(callbackId: string, message: string): void;
}

interface PortEvents {
  /** An answer or an event, as text. */
  readonly onMessage: (message: string) => void;
  /** The phone is now shown by another page. */
  readonly onTakenOver: () => void;
}

// Kept from before the page's own requests are led elsewhere.
const OwnWebSocket = WebSocket;

/** One connection for all calls: requests that hang must not hold up the storage, and calls keep their order. */
export const openNativePort = (url: string, { onMessage, onTakenOver }: PortEvents): NativePort => {
  const unanswered = new Map<string, string>();
  let waiting: string[] = [];
  let socket: WebSocket;

  const connect = (): void => {
    socket = new OwnWebSocket(url);
    socket.onopen = () => {
      for (const message of waiting) socket.send(message);
      waiting = [];
    };
    socket.onmessage = ({ data }: MessageEvent<string>) => {
      const answered = /^\{"save":false,"callbackId":"([^"]+)"/.exec(data)?.[1];
      if (answered) unanswered.delete(answered);
      onMessage(data);
    };
    socket.onclose = ({ code }) => {
      if (code === takenOverCode) return onTakenOver();
      for (const head of unanswered.values()) {
        onMessage(failureText(JSON.parse(`${head}}`), new PluginFailure("The emulated phone has stopped")));
      }
      unanswered.clear();
      waiting = [];
      setTimeout(connect, 1_000);
    };
  };
  connect();

  return {
    send: (callbackId, message) => {
      if (callbackId !== "-1") unanswered.set(callbackId, message.slice(0, message.indexOf(',"options"')));
      if (socket.readyState === OwnWebSocket.OPEN) socket.send(message);
      else waiting.push(message);
    },
  };
};
