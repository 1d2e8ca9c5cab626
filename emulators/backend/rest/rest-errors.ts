import type { Caller } from "../backend-types.ts";

/** A refusal in the form that the REST interface gives to all of them. */
export class RestError extends Error {
  readonly status: number;
  readonly code: string;
  readonly details: string | null;
  readonly hint: string | null;

  constructor(
    status: number,
    code: string,
    message: string,
    details: string | null = null,
    hint: string | null = null,
  ) {
    super(message);
    this.status = status;
    this.code = code;
    this.details = details;
    this.hint = hint;
  }
}

export const unreadable = (what: string, text: string, at = 0): RestError =>
  new RestError(400, "PGRST100", `"failed to parse ${what} (${text})" (line 1, column ${at + 1})`);

/** Turns refusals, ours and the database's, into responses. Anything else is a fault of the emulator and goes on. */
export const errorResponse = (error: unknown, caller: Caller): Response => {
  if (error instanceof RestError) return responseOf(error);
  if (!isDatabaseError(error)) throw error;
  const status = databaseStatus(error.code, caller);
  return responseOf(new RestError(status, error.code, error.message, error.detail ?? null, error.hint ?? null));
};

/** The bearer token is missing, expired or foreign. Clients refresh their token on this and ask once more. */
export const unauthorized = (): Response =>
  responseOf(new RestError(401, "PGRST301", "JWT expired"), {
    "www-authenticate": 'Bearer error="invalid_token", error_description="JWT expired"',
  });

const responseOf = ({ status, code, details, hint, message }: RestError, headers?: Record<string, string>): Response =>
  Response.json({ code, details, hint, message }, { status, headers });

interface DatabaseError extends Error {
  readonly code: string;
  readonly detail?: string;
  readonly hint?: string;
}

const isDatabaseError = (error: unknown): error is DatabaseError =>
  error instanceof Error && "code" in error && typeof error.code === "string" && /^[0-9A-Z]{5}$/.test(error.code);

/** By the whole code or by its class, the first two characters. */
const statusOfCode: Readonly<Record<string, number>> = {
  "23503": 409,
  "23505": 409,
  "42883": 404,
  "42P01": 404,
  P0001: 400,
  "08": 503,
  "28": 403,
  "40": 500,
  "53": 503,
  "54": 500,
  "55": 500,
  "57": 500,
  "58": 500,
  P0: 500,
  XX: 500,
};

const databaseStatus = (code: string, caller: Caller): number =>
  code === "42501"
    ? caller.role === "anon"
      ? 401
      : 403
    : (statusOfCode[code] ?? statusOfCode[code.slice(0, 2)] ?? 400);
