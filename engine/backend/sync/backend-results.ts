import { syncFailures } from "#engine/language/failures/sync-failures.ts";
import { failedSyncStep, type SyncVerb } from "#engine/language/sync-messages.ts";
import { failureText } from "#engine/shared/failures.ts";
import { isPlainObject } from "#engine/shared/plain-data.ts";
import type { BackendResult, Row } from "../http/backend-client.ts";

/** Words the failure of a step, given the reason. */
export type FailureText = (reason: string) => string;

/** The server's words about a key may quote it, so they are never repeated. */
export const tableFailure = (verb: SyncVerb, table: string): FailureText =>
  table === "provider_secrets" ? () => failedSyncStep(verb, "Provider Key") : stepFailure(verb, table);

export const stepFailure =
  (verb: SyncVerb, object: string, detail?: string): FailureText =>
  (reason) =>
    `${failedSyncStep(verb, object, detail)}：${reason}`;

const reasonAlone: FailureText = (reason) => reason;

/** The rows of a response. Whatever is no list is a failure: taken for "no rows", it would hide records. */
export const rowsOf = (response: BackendResult<unknown>, failure = reasonAlone): readonly Row[] => {
  if (isRowList(response.data)) return response.data;
  throw stepError(failure(reasonOf(response)), response);
};

export const requireSuccess = (response: BackendResult<unknown>, failure = reasonAlone): void => {
  if (response.error) throw stepError(failure(reasonOf(response)), response);
};

export const isRowList = (data: unknown): data is readonly Row[] => Array.isArray(data) && data.every(isPlainObject);

export const reasonOf = ({ error }: BackendResult<unknown>): string =>
  error?.message ?? failureText(syncFailures.answerInvalid);

/** The status of what caused it goes along: it tells a refused sign-in from other failures. */
export const stepError = (text: string, cause: unknown): Error =>
  Object.assign(new Error(text), { status: isPlainObject(cause) ? cause.status : undefined });
