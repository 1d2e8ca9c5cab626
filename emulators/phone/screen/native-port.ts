import { longCall, takenOverCode } from "../bridge/plugin-calls.ts";

interface PortEvents {
  /** A result or an event, as text. */
  readonly onMessage: (message: string) => void;
  /** Another page shows the phone from now on. */
  readonly onTakenOver: () => void;
  /** The server has ended. */
  readonly onLost: () => void;
}

// Kept from before the page's own requests are led elsewhere.
const OwnWebSocket = WebSocket;
const ownFetch = fetch;

/**
 * Connects to the phone's native side and returns the function that sends it a call, as the bridge script has written it.
 * One connection for all: requests that hang must not hold up the storage, and calls keep their order.
 */
export const openNativePort = (url: string, { onMessage, onTakenOver, onLost }: PortEvents) => {
  const socket = new OwnWebSocket(url.replace("http", "ws"));
  /** Calls behind one that is still on its way, or that came before the connection. */
  let waiting: string[] | null = [];
  const goOn = (): void => {
    const calls = waiting ?? [];
    waiting = null;
    calls.forEach(send);
  };
  const send = (call: string): void => {
    if (waiting) waiting.push(call);
    else if (call.length < longCall) socket.send(call);
    else {
      waiting = [];
      ownFetch(url, { method: "POST", body: new Blob([call]) }).then(goOn, onLost);
    }
  };
  socket.onopen = goOn;
  socket.onmessage = async ({ data }: MessageEvent<string>) =>
    onMessage(data.startsWith("{") ? data : await fetchResult(`${url}&result=${data}`));
  socket.onclose = ({ code }) => (code === takenOverCode ? onTakenOver() : onLost());
  return send;
};

/** Read as text at once, a result comes through the page's thread piece by piece, and takes several times as long. */
const fetchResult = async (url: string): Promise<string> => (await (await ownFetch(url)).blob()).text();
