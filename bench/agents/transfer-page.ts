import { keptWebViewHttp } from "#engine/platform/web-view-http.ts";
import { saveTransferredFile } from "#engine/remote/files/file-saving.ts";

/** An iPhone takes files as text. What it does with them is its own. */
const iphoneFiles = {
  transfers: null,
  openAttachment: async () => ({ uri: "file:///tides.bin" }),
  open: async () => undefined,
};

const transferPage = {
  /** The least that a page can do with a file that comes in pieces. */
  readBare: async (url: string): Promise<void> => {
    const reader = (await fetch(url)).body?.getReader();
    while (reader && !(await reader.read()).done);
  },

  save: async (url: string, size: number, sha256: string, isPhone: boolean): Promise<void> => {
    const platform = { http: keptWebViewHttp({}), files: isPhone ? iphoneFiles : null };
    await saveTransferredFile(platform, { key: "", name: "tides.bin", size, sha256 }, url);
  },
};

export type TransferPage = typeof transferPage;

Object.assign(globalThis, { transferPage });
