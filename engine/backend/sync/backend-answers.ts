import { isPlainObject } from "#engine/shared/plain-data.ts";
import type { BackendResult, Row } from "../http/backend-client.ts";

/** Words the failure of a step, given the reason. */
export type FailureText = (reason: string) => string;

/** The server's words about a key may quote it, so they are never repeated. */
export const tableFailure = (verb: "拉取" | "推送" | "云端删除", table: string): FailureText =>
  table === "provider_secrets" ? () => `${verb} Provider Key 失败` : (reason) => `${verb} ${table} 失败：${reason}`;

const reasonAlone: FailureText = (reason) => reason;

/** The rows of an answer. Whatever is no list is a failure: taken for "no rows", it would hide records. */
export const rowsOf = (answer: BackendResult<unknown>, failure = reasonAlone): readonly Row[] => {
  if (isRowList(answer.data)) return answer.data;
  throw stepError(failure(reasonOf(answer)), answer);
};

export const requireSuccess = (answer: BackendResult<unknown>, failure = reasonAlone): void => {
  if (answer.error) throw stepError(failure(reasonOf(answer)), answer);
};

export const isRowList = (data: unknown): data is readonly Row[] => Array.isArray(data) && data.every(isPlainObject);

export const reasonOf = ({ error }: BackendResult<unknown>): string => error?.message ?? "Invalid answer";

/** The status of what caused it goes along: it tells a refused sign-in from other failures. */
export const stepError = (text: string, cause: unknown): Error =>
  Object.assign(new Error(text), { status: isPlainObject(cause) ? cause.status : undefined });
