import { crc32, deflateSync } from "node:zlib";

const width = 320;
const height = 160;

/** A PNG of a tide, in a colour of the given hue from 0 to 1. */
export const drawTide = (hue: number): Buffer<ArrayBuffer> => {
  const water = [0, 1 / 3, 2 / 3].map((shift) => Math.round(140 + 90 * Math.cos(2 * Math.PI * (hue - shift))));
  const rows = Array.from({ length: height }, (_, y) => {
    const pixels = Array.from({ length: width }, (_, x) =>
      y > 85 - 45 * Math.cos((4 * Math.PI * x) / width) ? water : [232, 241, 245],
    );
    // Each row names its filter first: none.
    return [0, ...pixels.flat()];
  });
  const header = Buffer.alloc(13);
  header.writeUInt32BE(width, 0);
  header.writeUInt32BE(height, 4);
  // Eight bits for each of three colours.
  header.set([8, 2], 8);
  return Buffer.concat([
    Buffer.from("\x89PNG\r\n\x1a\n", "latin1"),
    chunk("IHDR", header),
    chunk("IDAT", deflateSync(Buffer.from(rows.flat()))),
    chunk("IEND", Buffer.alloc(0)),
  ]);
};

const chunk = (type: string, data: Buffer): Buffer => {
  const content = Buffer.concat([Buffer.from(type), data]);
  const frame = Buffer.alloc(8);
  frame.writeUInt32BE(data.length, 0);
  frame.writeUInt32BE(crc32(content), 4);
  return Buffer.concat([frame.subarray(0, 4), content, frame.subarray(4)]);
};
