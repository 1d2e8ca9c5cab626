/** What goes wrong with the requests that a rule names. The first rule that matches a request is used. */
export interface FaultRule {
  /** Which requests: every given field must match. `path` is a part of path and query; `host` an emulated host's name or a host name. */
  readonly match: { readonly host?: string; readonly method?: string; readonly path?: string };
  /** The rule is gone after so many requests, or after so much time; without either it stays until cleared. */
  readonly times?: number;
  readonly forMs?: number;

  /** Waits before anything else happens. */
  readonly delayMs?: number;
  /** Answers instead of the emulator. A text body is sent as it is, any other as JSON. */
  readonly answer?: {
    readonly status: number;
    readonly headers?: Readonly<Record<string, string>>;
    readonly body?: unknown;
  };
  /** Closes the connection without an answer. With `after`, the emulator has acted on the request by then. */
  readonly drop?: "before" | "after";
  /** Lets so many bytes of the emulator's answer through, then closes the connection. */
  readonly cutAfterBytes?: number;
  /** Waits so long before each piece of the emulator's answer. */
  readonly stallMs?: number;
}

/** What an emulated host has received, oldest first. */
export interface ReceivedRequest {
  readonly at: number;
  readonly host: string;
  readonly method: string;
  readonly url: string;
  readonly headers: Readonly<Record<string, string>>;
  /** The first 64 KiB of the body as text; "" without one. */
  readonly body: string;
  /** The status answered; null while the request runs or when the connection was dropped. */
  readonly status: number | null;
}
