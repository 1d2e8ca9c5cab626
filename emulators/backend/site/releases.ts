import { createHash } from "node:crypto";
import { setTimeout as wait } from "node:timers/promises";
import { clientVersion, siteUrl } from "#engine/shared/build-settings.ts";

/** The versions that the product's site offers. */
export interface Releases {
  /** The app's own until a newer one is out. */
  latestVersion: string;
  /** A download stops after its beginning until then. */
  goesOn?: Promise<void>;
}

export const createReleases = (): Releases => ({ latestVersion: clientVersion });

/** A phone takes the size for granted, and the content only with the right checksum. */
const fileBytes = 6 * 1024 * 1024;
const pieceBytes = 64 * 1024;
const pieceEveryMs = 20;

const fileNames = (version: string): readonly string[] => [
  `Mossferry-${version}-android.apk`,
  `Mossferry-${version}-ios-simulator.zip`,
];

export const releaseFeed = ({ latestVersion }: Releases): Response => {
  const asset = (name: string, size: number) => ({
    name,
    size,
    browser_download_url: `${siteUrl}/releases/download/v${latestVersion}/${name}`,
  });
  return Response.json({
    html_url: `${siteUrl}/downloads/`,
    assets: fileNames(latestVersion).flatMap((name) => [
      asset(name, fileBytes),
      asset(`${name}.sha256`, checksumLine(name).length),
    ]),
  });
};

/** Null when the path is none of a release's files. */
export const releaseFile = ({ latestVersion, goesOn }: Releases, path: string): Response | null => {
  const name = fileNames(latestVersion).find((each) => path.startsWith(`/releases/download/v${latestVersion}/${each}`));
  if (!name) return null;
  if (path.endsWith(`/${name}.sha256`)) return new Response(checksumLine(name));
  if (!path.endsWith(`/${name}`)) return null;
  const headers = { "content-type": "application/octet-stream", "content-length": `${fileBytes}` };
  return new Response(slowly(name, goesOn), { headers });
};

/** Nothing that could be installed: the file's own name, over and over. */
const pieceOf = (name: string): Uint8Array => Buffer.alloc(pieceBytes, `${name}\n`);

const slowly = (name: string, goesOn?: Promise<void>): ReadableStream<Uint8Array> => {
  let sent = 0;
  return new ReadableStream({
    pull: async (controller) => {
      await wait(pieceEveryMs);
      if (sent > 0) await goesOn;
      controller.enqueue(pieceOf(name));
      sent += pieceBytes;
      if (sent >= fileBytes) controller.close();
    },
  });
};

const checksumLine = (name: string): string => {
  const digest = createHash("sha256");
  for (let read = 0; read < fileBytes; read += pieceBytes) digest.update(pieceOf(name));
  return `${digest.digest("hex")}  ${name}\n`;
};
