import { expect, test } from "vitest";
import { base64Url, decodeBase64, decodeBase64Url, encodeBase64, sha256Hex } from "./bytes.ts";

test("bytes of any length survive both alphabets", () => {
  for (const length of [0, 1, 2, 3, 100_000]) {
    const bytes = Uint8Array.from({ length }, (_, index) => index * 7);
    expect(decodeBase64(encodeBase64(bytes))).toEqual(bytes);
    expect(decodeBase64Url(base64Url(bytes))).toEqual(bytes);
  }
  expect(base64Url(Uint8Array.of(0xfb, 0xff, 0xfe, 0xff))).toBe("-__-_w");
});

test("digests as hexadecimal text", async () => {
  expect(await sha256Hex(new TextEncoder().encode("abc"))).toBe(
    "ba7816bf8f01cfea414140de5dae2223b00361a396177a9cb410ff61f20015ad",
  );
});
