import type { TransferredFile } from "../commands/command-result.ts";

/**
 * Whether the descriptor names a file that a computer of this account has handed over. It comes from the computer: a key
 * outside the account's own folder would read, and then remove, something else.
 */
export const isTransferOf = (owner: string, { key, size, sha256 }: TransferredFile, mostBytes: number): boolean =>
  isTransferKey(owner, key) &&
  Number.isSafeInteger(size) &&
  size >= 0 &&
  size <= mostBytes &&
  /^[0-9a-f]{64}$/.test(sha256);

export const isTransferKey = (owner: string, key: string): boolean =>
  key.startsWith(`${owner}/transfers/`) && !key.includes("..");
