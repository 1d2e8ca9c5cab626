/** Which requests: every given field must match. Without a method, all but the browser's own permission requests. */
export interface RequestMatch {
  /** An emulated host's short name, or the host name that the request was sent to. */
  readonly host?: string | undefined;
  readonly method?: string | undefined;
  /** A piece of path and query. */
  readonly path?: string | undefined;
}

/** What goes wrong with the requests that a rule names. The first rule that matches a request is used. */
export interface FaultRule {
  readonly match: RequestMatch;
  /** The rule is gone after so many requests, or after so much time; without either it stays until cleared. */
  readonly times?: number;
  readonly forMs?: number;

  /** Runs before the emulator sees the request, for what another device does at just this moment. */
  readonly before?: (request: ReceivedRequest) => unknown;
  /** Waits before anything else happens. */
  readonly delayMs?: number;
  /** Is sent in place of the emulator's response. A text body is sent as it is, any other as JSON. Refuses a web socket. */
  readonly response?: {
    readonly status: number;
    readonly headers?: Readonly<Record<string, string>>;
    readonly body?: unknown;
  };
  /** Closes the connection without a response. With "after", the emulator has acted on the request by then. */
  readonly drop?: "before" | "after";
  /** Lets so many bytes of the emulator's response through, then closes the connection. */
  readonly cutAfterBytes?: number;
  /** Waits so long before each piece of the emulator's response. */
  readonly stallMs?: number;
  /** Reads only the first message of a web socket. All others pile up with whoever sends them. */
  readonly stopsReading?: boolean;
}

/** What an emulated host has received, oldest first. */
export interface ReceivedRequest {
  readonly at: number;
  /** The emulated host's short name. */
  readonly host: string;
  readonly method: string;
  readonly url: string;
  readonly headers: Readonly<Record<string, string>>;
  /** The first 64 KiB of the body as text; "" without one. */
  readonly body: string;
  /** The status of the response; null while the request runs or when the connection was dropped. */
  readonly status: number | null;
}
