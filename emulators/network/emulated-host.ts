/**
 * One piece of the world around the app, as the network sees it: some origins and a response to each request to them.
 * Requests arrive with the address that the app asked for, whatever port the emulator really listens on.
 */
export interface EmulatedHost {
  /** A short name for faults and records: "backend", "models", … */
  readonly name: string;
  readonly origins: readonly string[];
  /** The request's signal aborts when the client goes away. A body stream that errors cuts the connection. */
  handle(request: Request): Promise<Response>;
  /** Takes over a web socket opened to one of the origins; without it such connections are refused. */
  openSocket?(socket: WebSocketPeer, request: Request): void;
  close?(): Promise<void>;
}

export interface WebSocketPeer {
  send(message: string): void;
  close(code?: number, reason?: string): void;
  onMessage(listener: (message: string) => void): void;
  onClose(listener: () => void): void;
}
