import { isConnectionFailure, isGatewayFailure } from "#engine/shared/connection-failure.ts";
import { isPlainObject } from "#engine/shared/plain-data.ts";
import type { BackendResult } from "./backend-client.ts";

/** Whether a request ended without the backend's word on it: a lost connection, a busy gateway, half an answer. */
export const isUnanswered = ({ error, status }: BackendResult<unknown>): boolean =>
  isPassing(status) || (error !== null && (status < 300 || isInterruption(error)));

export const isPassing = (status: number): boolean => status === 429 || isGatewayFailure(status);

/** Whether an error tells of the connection, a time limit or an abort, and not of the request. */
export const isInterruption = (error: unknown): boolean =>
  isConnectionFailure(error) ||
  (isPlainObject(error) && (error.name === "AbortError" || /\bAbortError\b/.test(String(error.message))));
