import { withTimeout } from "#engine/shared/async.ts";
import { plainObjectFrom } from "#engine/shared/plain-data.ts";
import type { TransferProgress } from "../commands/command-result.ts";
import type { RemoteCommandRow } from "./command-row.ts";
import type { RelayConnection } from "./relay-connection.ts";

const readLimitMs = 1_500;
const mostBytes = 512;

/** Where a computer tells how far it is with a file that it was asked for. */
export const transferProgressKey = (userId: string, commandId: string): string =>
  `${userId}/transfers/${commandId}/progress.json`;

/** How far the computer is; undefined when it does not say, and for every other command. Never fails. */
export const readTransferProgress = async (
  relay: RelayConnection,
  { id, epoch, state, payload, user_id: owner }: RemoteCommandRow,
): Promise<TransferProgress | undefined> => {
  if (state !== "running" || payload?.action !== "transfer" || (await relay.userId()) !== owner) return undefined;
  try {
    const text = await withTimeout(async (signal) => {
      const { attachments } = relay.clientOf(owner, signal);
      const { data } = await attachments.download(transferProgressKey(owner, id), {}, { cache: "no-store" });
      return data && data.size <= mostBytes ? await data.text() : null;
    }, readLimitMs);
    const { epoch: writer, percent } = plainObjectFrom(text) ?? {};
    const isOfThisRun = writer === epoch && Number.isInteger(percent) && Number(percent) >= 0 && Number(percent) <= 99;
    return isOfThisRun && (await relay.userId()) === owner
      ? { phase: "preparing", percent: Number(percent) }
      : undefined;
  } catch {
    return undefined;
  }
};
