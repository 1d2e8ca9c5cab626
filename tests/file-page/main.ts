import { digestFile } from "#engine/shared/file-digest.ts";

const filePage = {
  /** The digest of so many bytes, each the last one of its place, and whether they are all still there. */
  digestOf: async (size: number) => {
    const given = Uint8Array.from({ length: size }, (_, index) => index);
    const { bytes, sha256 } = await digestFile(given);
    return { sha256, isWhole: bytes.length === size && bytes.every((byte, index) => byte === (index & 255)) };
  },
};

export type FileTestPage = typeof filePage;

Object.assign(globalThis, { filePage });
