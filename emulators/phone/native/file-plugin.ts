/*
 * Stores files the app hands over or has downloaded, and opens them in the phone's viewer. Each
 * file gets a folder of its own under a random id, and its path on disk and its viewer address are
 * built together from the same id and cleaned name. Downloads report progress under the caller's
 * request id; attachments arrive as base64 and are written at once.
 */
import { randomUUID } from "node:crypto";
import { extname, join } from "node:path";
import { PluginFailure, type PluginMethods, type PluginOptions, requiredText } from "../bridge/plugin-calls.ts";
import { writeAtomically } from "./atomic-file.ts";
import { downloadChecked } from "./checked-download.ts";
import type { PhoneNetwork } from "./http/phone-network.ts";

export interface FilePluginParts {
  readonly network: PhoneNetwork;
  readonly folder: string;
  /** Where the phone's viewer finds the folder's files. */
  readonly viewerUrl: string;
  readonly view: (uri: string) => void;
  readonly onProgress: (event: Readonly<Record<string, unknown>>) => void;
}

/** Where the phone keeps files for its owner. The `uri` of a file is the address at which its viewer shows it. */
export const createFilePlugin = ({ network, folder, viewerUrl, view, onProgress }: FilePluginParts) => {
  const placeFor = (name: string): { readonly file: string; readonly uri: string } => {
    const id = randomUUID();
    const plainName = fileName(name);
    return { file: join(folder, id, plainName), uri: `${viewerUrl}/${id}/${encodeURIComponent(plainName)}` };
  };

  const transfer = async (options: PluginOptions): Promise<{ readonly saved: true; readonly uri: string }> => {
    const { requestId, size } = options;
    const { file, uri } = placeFor(textAt(options, "name"));
    const expected = { url: textAt(options, "url"), sha256: textAt(options, "sha256"), size: Number(size) };
    // Starts below zero so that 0 percent is reported too. Later pieces send an event only when
    // the whole percent changes: of 1000 bytes, 15 and 19 received both give 1, hence one event.
    let reported = -1;
    await downloadChecked(network, expected, file, (received, total) => {
      const percent = total > 0 ? Math.floor((received * 100) / total) : 100;
      if (percent !== reported) onProgress({ requestId, phase: "downloading", percent });
      reported = percent;
    });
    onProgress({ requestId, phase: "saving", percent: 100 });
    return { saved: true, uri };
  };

  return {
    save: transfer,
    preview: transfer,
    openAttachment: (options) => {
      const { file, uri } = placeFor(textAt(options, "name"));
      writeAtomically(file, Buffer.from(textAt(options, "data"), "base64"));
      if (options.open === true) view(uri);
      return { uri };
    },
    open: (options) => {
      const uri = textAt(options, "uri");
      // The slash belongs to the check: without it, an address that merely begins with the same
      // characters would pass.
      if (!uri.startsWith(`${viewerUrl}/`)) throw new PluginFailure("No such file");
      view(uri);
    },
  } satisfies PluginMethods;
};

const textAt = (options: PluginOptions, name: string): string => requiredText(options, name, `Missing ${name}`);

/** The name's last part, fit for every file system and with its ending kept. */
const fileName = (name: string): string => {
  const last = name.split(/[/\\]/).at(-1) ?? "";
  // biome-ignore lint/suspicious/noControlCharactersInRegex: these are what has to go
  const safe = last.replace(/[\u0000-\u001f<>:"|?*]/g, "_").replace(/^\.+/, "");
  const ending = extname(safe).slice(0, 16);
  const stem = safe.slice(0, safe.length - ending.length);
  // Spreading counts code points, so the cut never splits a surrogate pair. "a/..report?.pdf"
  // becomes "report_.pdf", while "dir/" leaves nothing and becomes "attachment".
  return [...stem].slice(0, 60).join("") + ending || "attachment";
};
