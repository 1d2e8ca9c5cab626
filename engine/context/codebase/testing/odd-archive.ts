import { crc32, deflateRawSync } from "node:zlib";

export interface ArchiveEntry {
  readonly name: string;
  readonly content?: string | Uint8Array;
  readonly unixMode?: number;
  readonly encrypted?: boolean;
  /** What the archive claims, whatever the content is. */
  readonly claimedSize?: number;
}

/** An archive as no zip writer would make it: every entry says of itself what the test wants. */
export const oddArchive = (entries: readonly ArchiveEntry[]): Uint8Array<ArrayBuffer> => {
  const files: Buffer[] = [];
  const directory: Buffer[] = [];
  let offset = 0;
  for (const { name, content = "text\n", unixMode = 0, encrypted = false, claimedSize } of entries) {
    const data = Buffer.from(content);
    // As Git does it: tiny files are stored as they are.
    const method = data.length < 100 ? 0 : 8;
    const packed = method === 0 ? data : deflateRawSync(data);
    const nameBytes = Buffer.from(name);
    // Version, flags, method, time, date, checksum, both sizes, the name's length, no further fields.
    const common = Buffer.alloc(26);
    common.writeUInt16LE(20, 0);
    common.writeUInt16LE((encrypted ? 1 : 0) | 0x800, 2);
    common.writeUInt16LE(method, 4);
    common.writeUInt32LE(crc32(data), 10);
    common.writeUInt32LE(packed.length, 14);
    common.writeUInt32LE(claimedSize ?? data.length, 18);
    common.writeUInt16LE(nameBytes.length, 22);
    const local = Buffer.concat([Buffer.from("PK\x03\x04"), common, nameBytes, packed]);
    const rest = Buffer.alloc(14);
    rest.writeUInt32LE(unixMode * 65_536, 6);
    rest.writeUInt32LE(offset, 10);
    // Made by Unix, which gives the mode its meaning.
    directory.push(Buffer.from("PK\x01\x02\x14\x03", "latin1"), common, rest, nameBytes);
    files.push(local);
    offset += local.length;
  }
  const listed = Buffer.concat(directory);
  const end = Buffer.alloc(18);
  end.writeUInt16LE(entries.length, 4);
  end.writeUInt16LE(entries.length, 6);
  end.writeUInt32LE(listed.length, 8);
  end.writeUInt32LE(offset, 12);
  return new Uint8Array(Buffer.concat([...files, listed, Buffer.from("PK\x05\x06"), end]));
};
