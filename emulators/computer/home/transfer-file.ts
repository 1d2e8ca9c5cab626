import { posix } from "node:path";
import type { BackendClient } from "#engine/backend/http/backend-client.ts";
import type { TransferredFile } from "#engine/remote/commands/command-result.ts";
import { maxTransferBytes, type RemoteCommand } from "#engine/remote/commands/envelope.ts";
import { stripPathLocation } from "#engine/remote/commands/local-paths.ts";
import type { ComputerRelay } from "#engine/remote/relay/computer-relay.ts";
import { wait } from "#engine/shared/async.ts";
import { mebibyte, sha256Hex } from "#engine/shared/bytes.ts";
import type { ComputerFaults } from "../computer-faults.ts";
import type { HomeFolder } from "./home-folder.ts";

export interface TransferPlace {
  readonly home: HomeFolder;
  readonly relay: ComputerRelay;
  readonly client: BackendClient;
  readonly userId: string;
}

/** Puts a copy of the file that a phone asks for into the cloud, and tells meanwhile how far that is. */
export const transferFile = async (
  { home, relay, client, userId }: TransferPlace,
  { id, epoch, source = "" }: RemoteCommand,
  directory: string,
  spoiled: ComputerFaults["spoiledFiles"],
): Promise<TransferredFile> => {
  const { path, content } = await readSource(home, source, directory);
  if (content.length > maxTransferBytes) throw new Error("文件超过 50 MB / The file is larger than 50 MB");
  for (const percent of content.length > mebibyte ? [0, 30, 60, 90] : [0]) {
    await relay.transferProgress(id, epoch, percent);
    if (percent > 0) await wait(400);
  }
  const key = `${userId}/transfers/${id}/file`;
  const { error } = await client.attachments.upload(key, content, {
    contentType: "application/octet-stream",
    upsert: true,
  });
  if (error) throw error;
  const file = { key, name: posix.basename(path), size: content.length, sha256: await sha256Hex(content) };
  return { ...file, ...(spoiled && spoil[spoiled](file)) };
};

/** The path comes as an answer has it: often as a link, with an address before it or a line behind it. */
const readSource = async (home: HomeFolder, source: string, directory: string) => {
  const written = stripPathLocation(source).replace(/^(?:file:\/\/(?:localhost)?|sandbox:)/i, "");
  for (const path of new Set([decodePath(written), written])) {
    try {
      return { path, content: await home.read(path, directory) };
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== "ENOENT") throw error;
    }
  }
  throw new Error("电脑上没有这个文件 / The computer does not have this file");
};

/** An agent may also write a path with a percent sign as it is. */
const decodePath = (path: string): string => {
  try {
    return decodeURIComponent(path);
  } catch {
    return path;
  }
};

const spoil = {
  digest: () => ({ sha256: "0".repeat(64) }),
  size: ({ size }: TransferredFile) => ({ size: size + 1 }),
  limit: () => ({ size: maxTransferBytes + 1 }),
  key: ({ key }: TransferredFile) => ({ key: key.replace(/^[^/]+/, "somebody-else") }),
};
