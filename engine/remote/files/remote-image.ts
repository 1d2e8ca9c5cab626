import { remoteFailures } from "#engine/language/failures/remote-failures.ts";
import { sha256Hex } from "#engine/shared/bytes.ts";
import { AccountChangedError } from "#engine/shared/errors.ts";
import { failureText } from "#engine/shared/failures.ts";
import { isPlainObject } from "#engine/shared/plain-data.ts";
import type { TransferredFile } from "../commands/command-result.ts";
import { storageStatus } from "../relay/relay-errors.ts";
import { imageDataUrl, maxRemoteImageBytes } from "./image-type.ts";
import { isTransferKey, isTransferOf } from "./transferred-file.ts";

export interface RemoteImageOptions {
  /** Names the image, so that a failed download can be tried again without another transfer. */
  readonly cacheKey?: string | undefined;
  /** Removes the copy that the computer handed over. */
  readonly release?: ((key: string) => Promise<void>) | undefined;
}

/**
 * An image of a computer as an address that holds it. `transfer` has the computer hand it over, `download` fetches what
 * it handed over.
 */
export const readRemoteImage = async (
  owner: string,
  currentOwner: () => Promise<string | null>,
  transfer: () => Promise<TransferredFile>,
  download: (key: string) => Promise<Uint8Array<ArrayBuffer>>,
  { cacheKey, release }: RemoteImageOptions = {},
): Promise<string> => {
  const requireOwner = async (): Promise<void> => {
    if ((await currentOwner()) !== owner) throw new AccountChangedError();
  };
  await requireOwner();
  const place = JSON.stringify([owner, cacheKey]);
  const file =
    recallTransfer(place) ??
    (await transfer().catch((error) => {
      throw new Error(`电脑传图失败 / Computer transfer failed: ${messageOr(error, "Unknown error")}`, {
        cause: error,
      });
    }));
  await requireOwner();

  const giveUp = (): void => {
    transfers.delete(place);
    if (isTransferKey(owner, file.key)) release?.(file.key).catch(() => undefined);
  };
  /** The same copy would be refused again, so the next try gets a new one. */
  const refuse = (reason: string): never => {
    giveUp();
    throw new Error(reason);
  };
  if (!isTransferOf(owner, file, maxRemoteImageBytes)) refuse(failureText(remoteFailures.imageInvalid));
  if (cacheKey !== undefined) keepTransfer(place, file);
  const bytes = await download(file.key).catch((error) => {
    if (isPlainObject(error) && [404, 410].includes(storageStatus(error))) transfers.delete(place);
    throw new Error(`图片下载失败 / Image download failed: ${messageOr(error, "Network error")}`, { cause: error });
  });
  if (bytes.length !== file.size) refuse("图片下载不完整 / Image size mismatch");
  if ((await sha256Hex(bytes)) !== file.sha256) refuse("图片校验失败 / Image checksum mismatch");
  await requireOwner();
  const image = (await imageDataUrl(bytes)) ?? refuse(failureText(remoteFailures.noImage));
  giveUp();
  return image;
};

const messageOr = (error: unknown, fallback: string): string =>
  (isPlainObject(error) && typeof error.message === "string" && error.message) || fallback;

const transferLifeMs = 600_000;
const mostTransfers = 64;

/** What computers handed over and the phone could not fetch yet, oldest first. */
const transfers = new Map<string, { readonly file: TransferredFile; readonly expires: number }>();

const recallTransfer = (place: string): TransferredFile | undefined => {
  const now = Date.now();
  for (const [key, { expires }] of transfers) if (expires <= now) transfers.delete(key);
  return transfers.get(place)?.file;
};

const keepTransfer = (place: string, file: TransferredFile): void => {
  transfers.delete(place);
  transfers.set(place, { file, expires: Date.now() + transferLifeMs });
  for (const oldest of transfers.keys()) {
    if (transfers.size <= mostTransfers) break;
    transfers.delete(oldest);
  }
};
