import { SecureStorageError } from "#engine/shared/errors.ts";
import { isPlainObject } from "#engine/shared/plain-data.ts";

/** The name of an error as far as it may go into a trace. */
export const errorKind = (error: unknown): "TimeoutError" | "AbortError" | "TypeError" | "Error" => {
  const name = isPlainObject(error) && error.name;
  return name === "TimeoutError" || name === "AbortError" || name === "TypeError" ? name : "Error";
};

export interface StorageErrorFields {
  readonly storageOperation?: string;
  readonly storageCode?: string;
  readonly osStatus?: number;
}

/** What a trace may say about a failure of the phone's secure storage. */
export const storageErrorFields = (error: unknown): StorageErrorFields => {
  if (!(error instanceof SecureStorageError)) return {};
  const { storageOperation, storageCode, osStatus } = error;
  return { storageOperation, storageCode, ...(osStatus !== undefined && { osStatus }) };
};
