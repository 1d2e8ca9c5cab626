import { crc32, deflateSync } from "node:zlib";

/** A blue and orange PNG of this size, which is all that the sample files show. */
export const drawPicture = (width: number, height: number): Uint8Array<ArrayBuffer> => {
  const blue = 0;
  const orange = 1;
  const rows = Buffer.alloc((width + 1) * height, blue);
  for (let y = 0; y < height; y += 1) {
    const start = y * (width + 1);
    // The first byte of each row says that the row is stored as it is.
    rows.fill(orange, start + 1 + Math.round((width * (height - y)) / height), start + width + 1);
    rows[start] = 0;
  }
  const size = Buffer.alloc(8);
  size.writeUInt32BE(width);
  size.writeUInt32BE(height, 4);
  return new Uint8Array(
    Buffer.concat([
      Buffer.from("\x89PNG\r\n\x1a\n", "latin1"),
      chunk("IHDR", Buffer.concat([size, Buffer.from([8, 3, 0, 0, 0])])),
      chunk("PLTE", Buffer.from([0x1f, 0x7a, 0xa8, 0xe0, 0x86, 0x3c])),
      chunk("IDAT", deflateSync(rows)),
      chunk("IEND", Buffer.alloc(0)),
    ]),
  );
};

const chunk = (type: string, data: Buffer): Buffer => {
  const content = Buffer.concat([Buffer.from(type, "latin1"), data]);
  const frame = Buffer.alloc(8);
  frame.writeUInt32BE(data.length);
  frame.writeUInt32BE(crc32(content), 4);
  return Buffer.concat([frame.subarray(0, 4), content, frame.subarray(4)]);
};
