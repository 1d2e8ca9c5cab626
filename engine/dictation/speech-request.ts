import { dictationFailures } from "#engine/language/failures/dictation-failures.ts";
import { anySignal, withTimeout } from "#engine/shared/async.ts";
import { createError } from "#engine/shared/failures.ts";
import { type PlainObject, plainObjectFrom } from "#engine/shared/plain-data.ts";

/** How speech services are reached. */
export interface SpeechConnection {
  /** The web view's own: the phone's bridge would take a key along to wherever it is redirected, and knows no abort. */
  readonly fetch: typeof fetch;
  readonly signal?: AbortSignal | undefined;
}

export interface SpeechRequest {
  readonly url: string;
  /** The user's API key or the account's access token. */
  readonly token: string;
  readonly headers?: Readonly<Record<string, string>>;
  readonly body: FormData | string;
  readonly timeoutMs: number;
  readonly refused: (status: number) => Error;
}

/** The JSON object that the service answers, or null when it answers anything else. */
export const askSpeechService = (
  connection: SpeechConnection,
  { url, token, headers, body, timeoutMs, refused }: SpeechRequest,
): Promise<PlainObject | null> =>
  withTimeout(async (limit) => {
    // A browser's own complaint about such a header may quote it, and so show the key.
    if (/[^\x20-\x7e]/.test(token)) throw createError(dictationFailures.keyInvalid);
    const response = await connection.fetch(url, {
      method: "POST",
      headers: { ...headers, Authorization: `Bearer ${token}` },
      body,
      redirect: "error",
      signal: anySignal(limit, connection.signal),
    });
    if (!response.ok) throw refused(response.status);
    return plainObjectFrom(await response.text());
  }, timeoutMs);
