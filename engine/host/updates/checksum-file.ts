import { updateFailures } from "#engine/language/failures/update-failures.ts";
import { timeoutSignal } from "#engine/shared/async.ts";
import { createError } from "#engine/shared/failures.ts";
import { readBodyWithin } from "#engine/shared/response-body.ts";
import { updateRequestMs } from "./check-for-update.ts";

const maxBytes = 1_024;

/** The SHA-256 digest that the checksum file at the address gives for the file of this name. */
export const readChecksum = async (url: string, fileName: string): Promise<string> => {
  const response = await fetch(url, { headers: { accept: "text/plain" }, signal: timeoutSignal(updateRequestMs) });
  if (!response.ok) throw createError(updateFailures.checksumDownloadFailed, { status: response.status });
  const bytes = await readBodyWithin(response, maxBytes);
  if (!bytes) throw createError(updateFailures.checksumTooLarge);
  return parseChecksumFile(new TextDecoder("utf-8", { fatal: true }).decode(bytes), fileName);
};

/** Reads the one line that `sha256sum` writes: the digest, blanks, perhaps a "*", and the name. */
export const parseChecksumFile = (text: string, fileName: string): string => {
  const line = text.trim();
  if (/[\r\n]/.test(line)) throw createError(updateFailures.checksumFormat);
  const [, digest, name] = /^([0-9a-f]{64})[ \t]+\*?(.+)$/i.exec(line) ?? [];
  if (!digest || name !== fileName) throw createError(updateFailures.checksumOfOtherFile);
  return digest.toLowerCase();
};
